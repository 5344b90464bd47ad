/** Runs in the page. Measures from each key to its paint, with pauses as in real typing. */
export async function typeAndDelete(letters: number): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  const field = document.activeElement;
  let time = 0;
  for (let at = 0; at < 2 * letters; at += 1) {
    const [key, command] = at < letters ? ["a", "insertText"] : ["Backspace", "delete"];
    const begun = performance.now();
    field?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    document.execCommand(command, false, "夜");
    field?.dispatchEvent(new KeyboardEvent("keyup", { key, bubbles: true }));
    await new Promise((drawn) => {
      port1.onmessage = drawn;
      requestAnimationFrame(() => port2.postMessage(null)); // answered once the frame is done
    });
    time += performance.now() - begun;
    await new Promise((rested) => setTimeout(rested, 10));
  }
  return time;
}

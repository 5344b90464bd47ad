/*
 * Runs the editor tools over an in-memory document, to check how typing, other writers' changes,
 * the caret, the history and find and replace affect each other. The operations play the author,
 * and `change` plays another writer. The author's own writes go through the same notification, so
 * the tools have to tell the two apart. Results are read from the source, the tools' state and the
 * collected toasts.
 */
import { expect, test } from "vitest";
import type { EditedText } from "@/ui/editor/edited-text";
import { createEditorTools } from "./tools";

/** The editor tools over a fake document, on an active page. */
function editing(content: string) {
  const source = {
    content,
    documentKey: "chapter",
    isBusy: false,
    isReadOnly: false,
    accepts: true,
  };
  const listeners = new Set<() => void>();
  const change = (changes: Partial<typeof source>) => {
    Object.assign(source, changes);
    // Runs synchronously, so the tools have reacted by the time `change` returns.
    for (const notify of listeners) notify();
  };
  const text: EditedText = {
    content: () => source.content,
    documentKey: () => source.documentKey,
    isBusy: () => source.isBusy,
    isReadOnly: () => source.isReadOnly,
    saveState: () => "saved",
    // A refused write changes and notifies nothing; the tools notice it only because the content
    // is not what they wrote.
    write: (written) => source.accepts && change({ content: written }),
    subscribe(notify) {
      listeners.add(notify);
      return () => listeners.delete(notify);
    },
  };
  const tools = createEditorTools(text);
  const toasts: string[] = [];
  const notify = (message: string) => toasts.push(message);
  tools.setPage({
    active: true,
    // While the author types, an outside change moves the caret; otherwise it would only reset the
    // state.
    isTyping: () => true,
    selectMode: () => {},
    showInfo: notify,
    showSuccess: notify,
  });
  // Without this, an outside change would leave the tools out of step, and they would refuse later
  // edits.
  tools.subscribe();
  return { ...tools.operations, state: tools.store.getState, source, change, toasts };
}

test("two keystrokes between renders are both kept", () => {
  const author = editing("夜");
  author.changeText("夜a");
  author.changeText("夜ab");
  expect(author.source.content).toBe("夜ab");
  // The letters follow each other within the merge window, so one undo takes back both.
  author.undo();
  expect(author.source.content).toBe("夜");
});

test("an external change or another document resets the history", () => {
  for (const elsewhere of [{ content: "智能体改过的夜" }, { documentKey: "another" }]) {
    const author = editing("夜");
    author.changeText("夜里");
    author.togglePanel("find");
    author.change(elsewhere);
    expect(author.state()).toMatchObject({ history: { undo: [] }, panel: null, query: "" });
  }
});

test("the caret stays in its words when another writer changes the text around it", () => {
  const author = editing("一。二。三。");
  const caret = (start: number) => ({ start, end: start });
  // The caret stands behind 二二. Two characters added before it move it from 4 to 6, a change
  // behind it does nothing, and removing its sentence puts it at 4, where that sentence began.
  author.changeText("一。二二。三。", caret(4));
  for (const [content, start] of [
    ["一一一。二二。三。", 6],
    ["一一一。二二。四。", 6],
    ["一一一。四。", 4],
  ] as const) {
    author.change({ content });
    expect(author.state().selectionRequest).toEqual(caret(start));
  }
});

test("the caret stays in its sentence when others change on both sides of it, near or far", () => {
  for (const gap of ["", "\n\n"]) {
    const text = ["梯子是铁的。", "她数着台阶。", "门开了。"].join(gap);
    const author = editing(text);
    const at = text.indexOf("台阶");
    author.changeSelection({ start: at, end: at });
    const content = ["那架梯子是木头的。", "她数着台阶。", "门忽然开了。"].join(gap);
    author.change({ content });
    const moved = content.indexOf("台阶");
    expect(author.state().selectionRequest).toEqual({ start: moved, end: moved });
  }
});

test("the caret stays on the line that the author has just begun", () => {
  for (const rest of ["", "\n\n门开了。"]) {
    const author = editing(`灯灭了。\n\n${rest}`);
    author.changeSelection({ start: 6, end: 6 });
    // Six units arrive exactly at the caret. As they end with a line break, they count as lines
    // before it, so it moves from 6 to 12.
    author.change({ content: `灯灭了。\n\n雨停了。\n\n${rest}` });
    expect(author.state().selectionRequest).toEqual({ start: 12, end: 12 });
  }
});

test("keys typed before the field has another writer's change keep that change", () => {
  const author = editing("推开门。\n雨");
  author.change({ content: "夜里。\n推开门。\n雨" });
  author.changeText("推开门。\n雨停");
  expect(author.source.content).toBe("夜里。\n推开门。\n雨停");
  expect(author.state().selectionRequest).toEqual({ start: 11, end: 11 });
  // The field still lacks the other change, so its last report must remain a candidate for what
  // this key was typed into.
  author.changeText("推开门。\n雨停了");
  expect(author.source.content).toBe("夜里。\n推开门。\n雨停了");
  author.changeText("夜里。\n推开门。\n雨停了。"); // the field has it by now
  expect(author.source.content).toBe("夜里。\n推开门。\n雨停了。");
  author.change({ content: "夜里。\n推开门。\n雨停了。\n天亮了。" }); // it has this one, too…
  author.change({ content: "那天夜里。\n推开门。\n雨停了。\n天亮了。" }); // …but not yet this one
  // Of three texts the field may show, the middle one is a single character away, so the key is
  // merged from there and 那天 survives.
  author.changeText("夜里。\n推开门。\n雨停了。\n天亮了。门");
  expect(author.source.content).toBe("那天夜里。\n推开门。\n雨停了。\n天亮了。门");
});

test("a key typed over a selection keeps a change that the field doesn't have yet, too", () => {
  const author = editing("推开门。\n雨");
  // Selecting a range leaves only the current text as a candidate; the change below then adds its
  // own in front, and the old one is still there to compare with.
  author.changeSelection({ start: 5, end: 6 });
  author.change({ content: "夜里。\n推开门。\n雨" });
  author.changeText("推开门。\n雪");
  expect(author.source.content).toBe("夜里。\n推开门。\n雪");
});

test("the author can take away at once what another writer has added", () => {
  for (const rest of ["雨", "雨\n"]) {
    const author = editing("雨");
    author.change({ content: "雨\n停了。" });
    // The range shows that the field has the newest text, so the old 雨 is forgotten. Otherwise 雨
    // and a line break would seem typed into 雨, 1 unit away, rather than cut from the new text, 3
    // units away.
    author.changeSelection({ start: rest.length, end: 5 });
    author.changeText(rest);
    expect(author.source.content).toBe(rest);
  }
});

test("a refused edit changes neither the text nor the history", () => {
  // The first two are stopped before the write. The third shows only afterwards, and the earlier
  // state has to be put back.
  for (const refusal of [{ isReadOnly: true }, { isBusy: true }, { accepts: false }]) {
    const author = editing("夜");
    author.change(refusal);
    const before = author.state();
    expect(author.changeText("夜里")).toBe(false);
    author.replaceAll();
    expect(author.source.content).toBe("夜");
    expect(author.state()).toEqual(before);
  }
});

test("a replacement containing the query is not replaced again; an equal one goes to the next match", () => {
  const author = editing("舟，舟");
  author.changeQuery("舟");
  author.changeReplacement("舟");
  author.replaceCurrent();
  expect(author.state()).toMatchObject({ index: 1, history: { undo: [] } });
  // Wraps around from the second match to the first.
  author.find(1);
  author.changeReplacement("林舟");
  author.replaceCurrent();
  // The first replacement leaves the search at 2, behind 林舟, so this one takes the match at 3. The
  // search then goes on from 5 and wraps to the 舟 at 1.
  author.replaceCurrent();
  expect(author.source.content).toBe("林舟，林舟");
  expect(author.state().selectionRequest).toEqual({ start: 1, end: 2 });
});

test("a search without a match says what is missing", () => {
  const author = editing("夜");
  author.find(1);
  author.replaceAll();
  author.changeQuery("雨");
  author.find(1);
  author.replaceCurrent();
  author.changeQuery("夜");
  author.changeReplacement("夜");
  author.replaceAll();
  // One toast for each find or replace call, in order; changing the query shows none.
  expect(author.toasts).toEqual([
    "请输入要查找的文字",
    "请输入要替换的文字",
    "未找到匹配文字",
    "未找到可替换的文字",
    "查找文字与替换文字相同",
  ]);
});

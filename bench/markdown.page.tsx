import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { createMarkdownStyles } from "@/ui/markdown/styles";
import { MarkdownText } from "@/ui/markdown/text";
import { lightColors } from "@/ui/theme/design-tokens";
import { createReadingTypography } from "@/ui/theme/reading-typography";

const { conversation } = createReadingTypography(DEFAULT_USER_PREFERENCES);
const styles = createMarkdownStyles(lightColors, conversation, "message");

const BATCH = 40;

/** Renders a reply up to a length, and returns a function that continues from there. */
export function streamedReply(text: string, begun: number) {
  const page = document.createElement("div");
  page.style.width = "380px";
  document.body.append(page);
  const root = createRoot(page);
  let length = begun;
  const draw = () => {
    flushSync(() => root.render(<MarkdownText content={text.slice(0, length)} styles={styles} />));
    return page.offsetHeight; // makes the browser lay it out now
  };
  draw();
  return (batches: number, from = length) => {
    length = from;
    for (let drawn = 0; drawn < batches; drawn += 1) {
      length += BATCH;
      draw();
    }
  };
}

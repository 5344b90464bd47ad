import { renderToStaticMarkup } from "react-dom/server";
import { expect, test, vi } from "vitest";
import { lightColors } from "@/ui/theme/design-tokens";
import { createReadingTypography } from "@/ui/theme/reading-typography";
import { createMarkdownStyles } from "./styles";
import { MarkdownText } from "./text";

// Renders the phone's components, which no browser test reaches, to HTML through react-native-web.
vi.mock("react-native", () => vi.importActual("react-native-web"));

const reading = (size: number) =>
  createReadingTypography({
    conversationFontFamily: "system",
    conversationFontSize: size,
    editorFontFamily: "song",
    editorFontSize: size,
  });

/** The texts that can each be selected as one; spans inside them are no texts of their own. */
function textsOf(content: string): string[] {
  const styles = createMarkdownStyles(lightColors, reading(14).conversation, "message");
  return renderToStaticMarkup(<MarkdownText content={content} styles={styles} />)
    .replace(/<\/?span[^>]*>/g, "")
    .split(/<[^>]+>/)
    .filter((text) => text !== "");
}

test("on a phone the blocks between two boxes form one text, with gaps except in lists", () => {
  expect(
    textsOf("# 题\n甲**乙**\n* 一\n\n12. 二\n> 引\n```ts\n码\n```\n[丙](javascript:x)\n\n丁"),
  ).toEqual(["题\n\n甲乙\n\n• 一\n12. 二\n\n引", "ts", "码", "丙\n\n丁"]);
});

test.each([
  ["message", "conversation", 14, ["20/28", "17/22", "15/21", "14/24"]],
  ["message", "conversation", 16, ["23/32", "19/25", "17/24", "16/28"]],
  ["document", "editor", 17, ["20/28", "17/22", "15/21", "17/31"]],
] as const)("headings and quotes of a %s follow the %s size %i", (variant, entry, size, sizes) => {
  const styles = createMarkdownStyles(lightColors, reading(size)[entry], variant);
  const rendered = [styles.headingOne, styles.headingTwo, styles.heading, styles.quoteText];
  expect(rendered.map(({ fontSize, lineHeight }) => `${fontSize}/${lineHeight}`)).toEqual(sizes);
});

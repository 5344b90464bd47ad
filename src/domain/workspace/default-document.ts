/** A document that still reads exactly so was never touched. */
export const DEFAULT_DOCUMENT = "# 未命名文档\n\n从这里开始写作。\n";

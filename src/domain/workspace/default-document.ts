/** The initial root text. While it is exactly this, the author has not written there. */
export const DEFAULT_DOCUMENT = "# 未命名文档\n\n从这里开始写作。\n";

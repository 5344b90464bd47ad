export { MarkdownCompare as default } from "@/ui/markdown/markdown-compare";

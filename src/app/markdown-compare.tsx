export { MarkdownCompare as default } from "@/ui/markdown/compare";

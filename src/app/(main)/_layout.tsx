export { PlainStack as default } from "@/ui/shell/plain-stack";

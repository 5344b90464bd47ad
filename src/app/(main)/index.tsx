export { StartScreen as default } from "@/ui/shell/start-screen";

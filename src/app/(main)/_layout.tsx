export { MainLayout as default } from "@/ui/shell/main-layout";

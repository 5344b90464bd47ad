export { WebSearchSettingsScreen as default } from "@/ui/web-search/settings-screen";

export { SettingsOverviewScreen as default } from "@/ui/settings/overview-screen";

export { SettingsOverviewScreen as default } from "@/ui/settings/settings-overview-screen";

export { AppearanceSettingsScreen as default } from "@/ui/settings/appearance/settings-screen";

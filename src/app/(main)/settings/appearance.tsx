export { AppearanceSettingsScreen as default } from "@/ui/settings/appearance/appearance-settings-screen";

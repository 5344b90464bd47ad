export { GeneralSettingsScreen as default } from "@/ui/settings/general-settings-screen";

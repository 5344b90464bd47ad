export { ModelSettingsScreen as default } from "@/ui/models/settings-screen";

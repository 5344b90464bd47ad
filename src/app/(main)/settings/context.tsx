export { ContextCompactionSettingsScreen as default } from "@/ui/settings/context/screen";

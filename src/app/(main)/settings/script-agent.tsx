export { ScriptAgentSettingsRoute as default } from "@/ui/settings/creation-defaults/book-creation-defaults-screen";

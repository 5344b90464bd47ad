export { LibraryAgentsRoute as default } from "@/ui/libraries/settings/screen";

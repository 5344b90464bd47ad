export { LongCreationDefaultsScreen as default } from "@/ui/settings/creation-defaults/long-creation-defaults-screen";

export { ModelUsageScreen as default } from "@/ui/models/usage/screen";

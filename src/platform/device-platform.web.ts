export { browserPlatform as devicePlatform } from "@/platform/browser/platform";

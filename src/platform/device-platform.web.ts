export { browserPlatform as devicePlatform } from "@/platform/browser/browser-platform";

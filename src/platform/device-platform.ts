/** The phone's platform. A browser build resolves `device-platform.web.ts` instead. */
export { phonePlatform as devicePlatform } from "@/platform/phone/platform";

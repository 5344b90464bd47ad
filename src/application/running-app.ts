import { devicePlatform } from "@/platform/device-platform";
import { composeApp } from "./compose";

/** The app on the device that it was built for. */
export const runningApp = composeApp(devicePlatform());

import { composeApp } from "@/application/compose";
import { devicePlatform } from "@/platform/device-platform";

/** The app on the device that it was built for. */
export const runningApp = composeApp(devicePlatform());

/** The device that the app was built for; a browser build takes the file for the web beside this. */
export { phonePlatform as devicePlatform } from "@/platform/phone/platform";

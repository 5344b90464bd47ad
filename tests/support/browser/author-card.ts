/*
 * Changes script responses on their way to the page, so it must run before the app is loaded.
 */
import type { BrowserContext } from "playwright-core";

/** Fills in `extra.author` of app.json, which the build carries inside its script. */
export async function configureAuthorCard(
  device: BrowserContext,
  card: { readonly wechatId?: string; readonly appreciationCode?: string },
): Promise<void> {
  // The quotes stay escaped, as in the script's string: \"wechatId\":\"\" becomes
  // \"wechatId\":\"abc\" for "abc".
  const setting = (name: string, value: string) => String.raw`\"${name}\":\"${value}\"`;
  await device.route("**/*.js", async (route) => {
    const response = await route.fetch();
    let body = await response.text();
    for (const [name, value] of Object.entries(card)) {
      body = body.replace(setting(name, ""), setting(name, value));
    }
    await route.fulfill({ response, body });
  });
}

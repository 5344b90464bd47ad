import { expect, test } from "@jest/globals";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";
import { MANUSCRIPT, startWithWork } from "./support/works";

emptyPhoneForEachTest();

test.each(["短篇", "剧本", "长篇"] as const)(
  "what is typed in a %s outlives the app",
  async (type) => {
    const app = await startWithWork(type);
    await app.type(MANUSCRIPT, "他推开门。");
    await app.wait(5000);
    expect(storedTexts()).toContain("他推开门。");

    await app.type(MANUSCRIPT, "他推开门。雨停了。");
    await app.goToBackground();
    const again = await startApp();
    await again.press("写作", "tab");
    expect(again.screen.getByLabelText(MANUSCRIPT).props.value).toBe("他推开门。雨停了。");
  },
);

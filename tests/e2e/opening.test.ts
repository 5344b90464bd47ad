import { expect, inject, test } from "vitest";
import { browserForTests, PHONE } from "../support/browser";

const browser = browserForTests();
const app = inject("app");

test("the app opens, and a second window is told that the first has the works", async () => {
  const device = await browser.newDevice();
  const first = await device.newPage();
  await first.goto(app);
  await first.getByText("本地工作区已打开。").waitFor();

  const second = await device.newPage();
  await second.goto(app);
  await second.getByText("本地工作区已在另一个窗口中打开。").waitFor();
  const reload = second.getByRole("button", { name: "重新加载" });
  await reload.click();
  await reload.waitFor();

  await first.close();
  await reload.click();
  await second.getByText("本地工作区已打开。").waitFor();
  await second.reload();
  await second.getByText("本地工作区已打开。").waitFor();
});

test("on a wide window the app stands in a phone and keeps its screen over a reload", async () => {
  const device = await browser.newDevice({ width: 1280, height: 960 });
  const page = await device.newPage();
  await page.goto(`${app}/?from=a-link`);
  const phone = page.frameLocator("iframe");
  await phone.getByText("本地工作区已打开。").waitFor();
  expect(await page.locator("iframe").boundingBox()).toMatchObject(PHONE);
  expect(new URL(page.url()).hash).toBe("#/?from=a-link");

  await page.setViewportSize({ width: 360, height: 700 });
  expect(await page.locator("iframe").boundingBox()).toMatchObject({ width: 360, height: 700 });

  await page.goto(`${app}/phone#https://evil.example/`);
  await page.reload();
  await phone.getByText("本地工作区已打开。").waitFor();
});

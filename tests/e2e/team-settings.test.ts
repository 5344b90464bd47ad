/*
 * Walks through the team settings in one browser page: a team is created, given a member with
 * nearly every option, exported, and installed again from the exported bytes. The later checks
 * rest on the earlier input, since the installed copy must show what was typed into the original.
 * On the way it tries the refusals, such as a missing name, a broken package and leaving with
 * unsaved changes.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { expectAccessible } from "../support/browser/accessibility";
import {
  button,
  expectToast,
  field,
  openFilePicker,
  radio,
  toggle,
} from "../support/browser/author";
import { startChat } from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";

const browser = browserForTests();

const text = (page: Page, shown: string) => page.getByText(shown, { exact: true });

async function install(page: Page, buffer: Buffer): Promise<void> {
  // The bytes are handed over from memory, so a damaged package needs no file of its own.
  const chooser = await openFilePicker(page, "安装团队包");
  await chooser.setFiles({ name: "team.zip", mimeType: "application/zip", buffer });
}

test("a team is made, given a member, enabled, downloaded and installed again", async () => {
  const { page } = await startChat(await browser.newDevice({ width: 360, height: 740 }));
  await button(page, "打开导航").click();
  await button(page, /^智能体团队/).click();
  await button(page, "新建团队").click();
  await field(page, "团队名称").fill("审稿团队");
  await expectAccessible(page);
  await button(page, "创建团队").click();

  await button(page, "配置审稿团队").click();
  await toggle(page, "并行运行子智能体").click();
  await button(page, "从技能生成子智能体").click();
  await text(page, "当前没有可选技能，请先在技能库中添加。").waitFor();
  await expectAccessible(page);
  await button(page, "关闭草稿向导").click();

  await button(page, "添加子智能体").click();
  // Saved while still empty, to see that a member without a name is refused.
  await button(page, "保存成员").click();
  await expectToast(page, /请填写成员名称。/);
  await field(page, "成员名称").fill("润色");
  await field(page, "调用说明").fill("需要润色一段正文时");
  await button(page, "展开职责与工作方法").click();
  await button(page, "收起职责与工作方法").waitFor();
  // Typed without clicking a field first, so the expanded editor must have taken the focus. Escape
  // closes it, and the text must then stand in the ordinary field.
  await page.keyboard.type("你是编辑。\n少用副词。");
  await expectAccessible(page);
  await page.keyboard.press("Escape");
  expect(await field(page, "成员系统提示词").inputValue()).toBe("你是编辑。\n少用副词。");
  await button(page, "返回团队列表").click();
  await page.getByRole("dialog", { name: "放弃未保存的填写？" }).waitFor();
  // Cancelling keeps the author on the form with what was filled in, and the next steps continue
  // there.
  await button(page, "取消").click();
  await text(page, "仅纯净模式可用").waitFor();
  // The draw mode is locked until a pure mode is chosen, so this comes before its switch.
  await radio(page, "子智能体运行模式：纯净·只读").click();
  await button(page, "独立配置").click();
  await button(page, "选择模型").click();
  await radio(page, "主力").click();
  await radio(page, "联网配置：一直开启").click();
  await toggle(page, "抽卡模式").click();
  await button(page, "增加抽卡次数").click();
  await radio(page, "选择方式：自动").click();
  await field(page, "评估规则").fill("选最短的。");
  await page.getByText("评估助手", { exact: true }).evaluate(async (heading) => {
    // Listens in the capture phase because the scroll event of an inner element doesn't bubble up
    // to the window, and before scrolling so as not to miss it. If nothing scrolled, this would
    // wait forever.
    const scrolled = new Promise((resolve) => addEventListener("scroll", resolve, true));
    heading.scrollIntoView({ block: "end" });
    await scrolled;
  });
  await page.keyboard.type("1"); // a scroll, as after the caret, must leave the focus in the field
  await expectAccessible(page);
  await button(page, "保存成员").click();
  await text(page, "抽卡×4").waitFor();
  await expectAccessible(page);
  await button(page, "返回团队列表").click();

  await toggle(page, "审稿团队启用状态").click();
  await expectToast(page, "成功：团队已启用。");
  await button(page, "审稿团队更多操作").click();
  await expectAccessible(page);
  // The wait for the download starts before the click, or a quick download could be missed.
  const [download] = await Promise.all([
    page.waitForEvent("download"),
    button(page, "导出团队包").click(),
  ]);
  expect(download.suggestedFilename()).toBe("审稿团队.quillmere-team.zip");
  const bytes = readFileSync(await download.path());
  // A zip file has its directory at the end, so the first 200 bytes alone can't be read as one.
  await install(page, bytes.subarray(0, 200));
  await expectToast(page, /智能体团队压缩包无效/);
  await install(page, bytes);
  await expectToast(page, "成功：团队已安装，请按作品类型启用。");

  await button(page, "配置技能管理").click();
  await field(page, "技能管理子智能体调用说明").fill("只在我说时");
  await expectAccessible(page);
  await button(page, "保存委派设置").click();
  await expectToast(page, "成功：技能管理子智能体设置已保存。");
  await button(page, "恢复默认委派设置").click();
  const question = page.getByRole("dialog", { name: "恢复默认委派设置？" });
  await question.getByRole("button", { name: "取消" }).click();
  // The question was cancelled, so the saved text must still be there.
  expect(await field(page, "技能管理子智能体调用说明").inputValue()).toBe("只在我说时");

  await page.reload();
  // Waits for the loaded list, because the switches below are read just once.
  await text(page, "5 支团队").waitFor();
  await expectAccessible(page);
  expect(await toggle(page, "审稿团队启用状态").isChecked()).toBe(true);
  // An installed copy gets a number after its name and starts disabled, even though the original
  // was enabled when it was exported.
  expect(await toggle(page, "审稿团队 (2)启用状态").isChecked()).toBe(false);
  await button(page, "配置审稿团队 (2)").click();
  expect(await toggle(page, "并行运行子智能体").isChecked()).toBe(true);
  // A low window makes the list scroll, so that there is a place to keep.
  await page.setViewportSize({ width: 360, height: 400 });
  await button(page, "编辑润色").scrollIntoViewIfNeeded();
  // The page hears of a scroll only with its next frame, which a click could overtake.
  await page.evaluate(async () => {
    await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
  });
  await button(page, "编辑润色").click();
  await button(page, "取消编辑成员").click();
  // A button that isn't there has no box and counts as 400, the height of the window, which is out
  // of view.
  const isInView = async () => ((await button(page, "编辑润色").boundingBox())?.y ?? 400) < 400;
  await expect.poll(isInView).toBe(true); // the list has kept its place
  await button(page, "编辑润色").click();
  // The 1 typed after the scroll has gone through the package into the copy.
  expect(await field(page, "评估规则").inputValue()).toBe("选最短的。1");
  await button(page, "移除成员").click();
  await button(page, "移除").click();
  await text(page, "还没有团队成员").waitFor();
});

/*
 * Runs the short-story analysis in a browser, in the first test against a scripted model server.
 * That test follows a result from import to use: stories are added, presets run one after another,
 * a result is edited and saved to a library, and the chat loads it as a skill. Its counts of
 * finished and unsaved results depend on the presets ticked and the replies queued before. The
 * second test damages and then deletes the stored file, and goes on to edit presets without a
 * model.
 */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  expectToast,
  field,
  openFilePicker,
  radio,
  tab,
  waitForNoOverlay,
} from "../support/browser/author";
import { messageList, sendPrompt, startChat } from "../support/browser/chat";
import {
  chooseRowAction,
  createLibraryProject,
  tickLibrary,
} from "../support/browser/library-author";
import { browserForTests } from "../support/browser/pages";
import { docxOf, paragraph, pdfOf } from "../support/documents/builders";
import { appStorageOn } from "../support/storage/workspace";

const browser = browserForTests();

const NARROW = { width: 360, height: 740 };
const FILE = "extras/short-book-analysis.json";

/**
 * The comma ends the name, so 剧情结构 does not also match 剧情结构副本. The name enters the pattern
 * unescaped and must hold no special characters.
 */
const preset = (page: Page, name: string) =>
  page.getByRole("checkbox", { name: new RegExp(`^${name}，`) });
const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
const delivery = (name: string) =>
  call("write_analysis_result", {
    name,
    description: "写克制的告别时使用，短句多，留白多。",
    content:
      "## 语言指纹与证据\n\n- **短句收尾**：“雨停了。”\n\n| 位置 | 规则 |\n|---|---|\n| 开篇 | 先给动作 |",
  });

async function openAnalysis(page: Page): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, /^短篇拆书分析/).click();
}

async function importFiles(page: Page, files: Record<string, Uint8Array>): Promise<void> {
  const chooser = await openFilePicker(page, "导入");
  await chooser.setFiles(
    Object.entries(files).map(([name, bytes]) => ({
      name,
      mimeType: "application/octet-stream",
      buffer: Buffer.from(bytes),
    })),
  );
}

test("stories are analysed, and a result goes into a library where the writing agent finds it", async () => {
  const { page, server } = await startChat(await browser.newDevice(NARROW));
  await button(page, "打开导航").click();
  await createLibraryProject(page, "文风写作技能库", "文风");
  await chooseRowAction(page, "雨夜来客", "资料绑定");
  await tickLibrary(page, "技能库", "文风");
  await button(page, "保存绑定").click();
  await page.getByText("已选 1 个库 · 绑定已同步").waitFor();
  await button(page, "关闭资料绑定").last().click();
  await button(page, /^短篇拆书分析/).click();

  await button(page, "粘贴正文").waitFor();
  await button(page, "粘贴正文").click();
  await field(page, "短篇书名").fill(" 雨夜来信 ");
  await field(page, "短篇完整正文").fill("雨停了。她没有回头。");
  await page.keyboard.press("Escape");
  // Escape must not lose what was typed: reopened, the form still counts 10 characters, 4 in the
  // first sentence and 6 in the second, full stops included.
  await button(page, "粘贴正文").click();
  await page.getByText("10 字", { exact: true }).waitFor();
  await expectAccessible(page);
  await button(page, "添加短篇").click();
  await expectToast(page, "成功：已添加《雨夜来信》");
  // Not valid UTF-8: 0xd3 calls for a continuation byte, and 0xea is not one.
  await importFiles(page, { "旧编码.txt": Uint8Array.of(0xd3, 0xea, 0xd2, 0xb9) });
  await expectToast(page, /无法读取短篇文件，请检查格式和编码后重试。$/);
  await importFiles(page, {
    "长夜.txt": Buffer.from("雨".repeat(600_000)),
    "灯.docx": docxOf(paragraph("灯灭了。")),
    "风.pdf": pdfOf(["起风了"]),
  });
  await radio(page, "灯，4 字 · 文件导入").waitFor();
  await radio(page, "风，3 字 · 文件导入").waitFor();

  await radio(page, "长夜，600,000 字 · 文件导入").click();
  await button(page, "开始分析").click();
  await expectToast(page, /所选全文超过当前模型上下文/);
  // The length is checked before anything is sent, so the server has seen no request.
  expect(server.requests).toEqual([]);
  await button(page, "移除《长夜》").click();
  await button(page, "确认删除").click();
  await page.getByText("请选择要分析的短篇").waitFor();

  await radio(page, /^雨夜来信，/).click();
  // 剧情结构 is already ticked, so these two make three presets; the counts below rest on that.
  await preset(page, "人物").click();
  await preset(page, "文风").click();
  await button(page, /^分析模型：主力，/).click();
  await page.getByText("仅用于本页拆书分析").waitFor();
  await page.keyboard.press("Escape");
  // The first preset gets its result; the reply to the second stops midway and stays open, which
  // holds the run at 1 of 3 while the page is checked.
  server.reply(delivery("雨夜蓝图"), { text: "我想想", cut: "hang" });
  await button(page, "开始分析").click();
  await expect.poll(() => server.requests.length, { timeout: 30_000 }).toBe(2);
  await page.getByText("进行中 · 已完成 1 / 3").waitFor();
  await expectAccessible(page);
  await tab(page, "结果 · 1 待保存").click();
  await button(page, /^雨夜蓝图，/).click();
  expect(await button(page, "编辑").isDisabled()).toBe(true);
  await button(page, "关闭分析结果").click();
  await tab(page, "新建分析").click();
  await button(page, "停止").click();
  await page.getByText("完成 1 / 3 个预设").waitFor();
  // One retry is for the preset that was interrupted, the other for the one that never started.
  expect(await button(page, /^重试「/).count()).toBe(2);
  server.reply(delivery("雨夜人物"));
  await button(page, "重试「人物」").click();
  await expectToast(page, "成功：分析完成，结果待确认保存");
  // These clicks untick two presets and leave 文风, so a single reply is enough. With the blueprint
  // and the retried result, that makes three unsaved ones.
  await preset(page, "剧情结构").click();
  await preset(page, "人物").click();
  server.reply(delivery("冷雨"));
  await button(page, "开始分析").click();
  await tab(page, "结果 · 3 待保存").waitFor();
  await button(page, "查看结果").click();

  await button(page, /^雨夜人物，/).click();
  await page.getByText("请先在工作区创建人物素材库，结果会保留").waitFor();
  await button(page, "关闭分析结果").click();
  await button(page, "冷雨，文风，待保存，打开详情").click();
  await page.getByText("语言指纹与证据").waitFor();
  await expectAccessible(page);
  await button(page, "编辑").click();
  await field(page, "结果名称").fill("冷峻");
  await field(page, "结果正文").fill("少用形容词。");
  await button(page, "取消").click();
  const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
  await question.getByRole("button", { name: "取消" }).click(); // the sheet has one too
  // Cancelling the question returns to the form with the edits intact; otherwise there would be
  // nothing to save here.
  await button(page, "保存修改").click();
  await button(page, "保存到技能库").click();
  await radio(page, "文风，0 条内容").click();
  await page.getByText("已保存到技能库，可在工作区资料库中继续编辑。").waitFor();
  await button(page, "关闭分析结果").click();
  await button(page, "冷峻，文风，已保存，打开详情").waitFor();
  await expectAccessible(page);

  await button(page, "返回工作区").click();
  await waitForNoOverlay(page);
  await tab(page, "聊天").click();
  // The first reply makes the agent load the skill; the second answers once the skill's text has
  // been sent back.
  server.reply(call("load_skill", { name: "冷峻" }), "读过了。");
  await sendPrompt(page, "照着写");
  await messageList(page).getByText("读过了。").waitFor();
  // The last message of that second request is the tool's result. It must hold the edited text,
  // although the library was still empty when it was bound to the work.
  expect(server.requests.at(-1)?.body?.messages.at(-1)?.content).toContain("少用形容词。");
});

test("a damaged data file is reported and left; once it is gone, presets are edited", async () => {
  const device = await browser.newDevice(NARROW);
  const damaged = '{"schemaVersion":1,"sources":[{"title":"雨';
  // Reaches the device's files through the app's own storage layer; the rest of the platform is in
  // memory.
  const withBackend = <T>(work: (files: ReturnType<typeof appStorageOn>["files"]) => Promise<T>) =>
    withAppFiles(device, (files) => work(appStorageOn({ ...memoryPlatform(), files }).files));
  await withBackend(({ backend }) => backend.write(FILE, damaged));
  let page = await device.newPage();
  await page.goto(inject("app"));
  await openAnalysis(page);
  await expectToast(page, /短篇拆书数据无法读取，原文件已保留。$/);
  await button(page, "重新加载").click();
  await page.getByText("拆书资料读取失败，请重试。").waitFor();
  await page.close();
  expect(await withBackend(({ backend }) => backend.read(FILE))).toBe(damaged);

  await withBackend(({ backend }) => backend.delete(FILE));
  page = await device.newPage();
  await page.goto(`${inject("app")}/short-analysis`);
  await page.getByText("请先在设置中添加模型").waitFor();
  await button(page, "编辑预设「剧情结构」").click();
  await field(page, "拆书预设系统提示词").fill("只看反转。");
  await button(page, "关闭编辑预设").click();
  await page.getByRole("dialog", { name: "放弃未保存的填写？" }).waitFor();
  await button(page, "取消").click();
  await button(page, "恢复默认内容").click();
  // The typed prompt has no such heading, so the default text has replaced it.
  expect(await field(page, "拆书预设系统提示词").inputValue()).toContain("## 核心原则");
  await expectAccessible(page);
  await button(page, "复制为新预设").click();
  await radio(page, "多本联合").click();
  await radio(page, "人物素材").click();
  await button(page, "保存预设").click();
  await preset(page, "剧情结构副本，多本联合，产出：人物素材").waitFor();
  await button(page, "编辑预设「剧情结构」").click();
  await button(page, "删除预设").click();
  await button(page, "确认删除").click();
  // The copy made seven presets of six, and the deletion makes six again. The deleted one was the
  // only one ticked, hence 0.
  await page.getByText("已选 0 / 6 个，按顺序逐个分析").waitFor();
  await button(page, /^分析模型：添加模型/).click();
  await page.waitForURL("**/settings/model");
});

/*
 * Drives the skill marketplace, the team plaza and the feedback page in a phone-sized window
 * against a service that runs within the tests. startOfficialHost gives the service and the
 * address of an app that uses it; accounts and publications are seeded straight into the service,
 * and the author's steps go through the page. Tests also change the service's data behind the
 * page's back, revoke logins, or make requests fail through service.faults, and then check that
 * typed work is still there. The last test uses the app without such a service and expects it to
 * say so.
 */
import type { Locator, Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { expectAccessible } from "../support/browser/accessibility";
import {
  button,
  expectToast,
  field,
  manuscript,
  openFilePicker,
  openFromDrawer,
  radio,
  waitForDocument,
} from "../support/browser/author";
import { addModel, sendPrompt } from "../support/browser/chat";
import { startOfficialHost } from "../support/browser/official-host";
import { browserForTests } from "../support/browser/pages";
import { startModelServer } from "../support/models/server";
import { required } from "../support/required";
import {
  PASSWORD,
  publishedGroup,
  publishedLibrary,
  publishedSkill,
  publishedTeam,
} from "../support/servers/publications";

const browser = browserForTests();

/**
 * A string has to match the whole text, so "点赞" would not find "已点赞". Exact has no effect on a
 * regular expression, so those passed in set their own anchors.
 */
const text = (page: Page, shown: string | RegExp) => page.getByText(shown, { exact: true });
const card = (page: Page, title: string) => page.getByRole("group", { name: title, exact: true });
/**
 * Looks for the button inside one card, since other cards on the page carry buttons of the same
 * name.
 */
const pressOnCard = (page: Page, title: string, name: string) =>
  card(page, title).getByRole("button", { name, exact: true }).click();

/**
 * Each call opens a new device, so a test begins without a login, drafts or installed content.
 */
async function open(address: string): Promise<Page> {
  const page = await (await browser.newDevice({ width: 360, height: 740 })).newPage();
  await page.goto(address);
  return page;
}

/**
 * Presses the button but does not wait for the outcome, so that a test can also use it for a
 * sign-in that is meant to fail. The sign-in form must already be on screen.
 */
async function signIn(page: Page, username: string): Promise<void> {
  await field(page, "用户名").fill(username);
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  await button(page, "登录").click();
}

/**
 * The selects are buttons that open a list of radios, so choosing takes two clicks.
 */
async function choose(page: Page, select: string, option: string): Promise<void> {
  await button(page, select).click();
  await radio(page, option).click();
}

/**
 * Expects the download preview to be open. The preview must close before the message counts, so
 * the next step does not meet a dialog in its way.
 */
async function confirmDownload(page: Page): Promise<void> {
  await button(page, "确认下载").click();
  await text(page, "下载技能").waitFor({ state: "detached" });
  await expectToast(page, /技能已安装，可在“我的技能库”中查看和使用。/);
}

test("an author registers, installs from the marketplace, publishes, updates and signs out", async () => {
  const { service, app } = await startOfficialHost();
  const bob = service.accounts.add("bob", PASSWORD, "老柏");
  // The libraries are seeded first because the group is built from what seeding them returns.
  const members = [
    service.skills.seed(bob, publishedLibrary("节奏", ["开场", "转折"])),
    service.skills.seed(bob, publishedLibrary("伏笔", ["埋线"], "plot")),
  ];
  service.skills.seed(bob, publishedGroup("甲", members));
  const skill = service.skills.seed(bob, publishedSkill("白描", "## 要点\n\n少用**副词**。"));
  const page = await open(app);

  await openFromDrawer(page, /^技能广场/);
  await button(page, "去注册").click();
  await field(page, "用户名").fill("ann");
  await page.getByLabel("密码", { exact: true }).fill(PASSWORD);
  // Capitals are used here and small letters further down, to show that both count as the same
  // address.
  await field(page, "邮箱").fill("Ann@Example.com");
  await button(page, "发送验证码").click();
  await button(page, /秒后重发$/).waitFor();
  // The waiting time belongs to an address: another address may ask for a code at once, and going
  // back to the first brings its countdown back.
  await field(page, "邮箱").fill("other@example.com");
  await button(page, "发送验证码").waitFor();
  await field(page, "邮箱").fill("ann@example.com");
  await button(page, /秒后重发$/).waitFor();
  // The code is looked up under the address in small letters, although it was requested with
  // capitals.
  await field(page, "邮箱验证码").fill(service.accounts.emailCode("ann@example.com"));
  await expectAccessible(page);
  await button(page, "注册并登录").click();
  await expectToast(page, /注册成功，已登录。/);
  await page.reload();
  // Two libraries, one group and one skill make 4.
  await text(page, "共 4 项内容").waitFor();

  // After a failed restore no session is known, and the form must still keep its texts.
  service.faults.next("GET", "/me").refuse(503);
  await page.reload();
  // No account has this name, so the sign-in fails. Afterwards just the name is corrected; the
  // second attempt can succeed only if the form kept the password.
  await signIn(page, "anne");
  await expectToast(page, /用户名或密码错误。/);
  await field(page, "用户名").fill("ann");
  await button(page, "登录").click();

  await pressOnCard(page, "白描", "点赞");
  await text(page, "0 次下载 · 1 个赞 · 已点赞").waitFor();
  await expectAccessible(page);
  await button(page, "查看白描详情").click();
  await text(page, "作者：老柏").waitFor();
  await expectAccessible(page);
  await button(page, "下载到本地").click();
  await button(page, "创建并选择技能库").click();
  await expectToast(page, /技能库已创建。/);
  await expectAccessible(page);
  // The content changes after the preview was opened. The download must then be refused, so that
  // the author never installs something other than what was shown.
  skill.content = publishedSkill("白描", "改过的正文");
  await button(page, "确认下载").click();
  await expectToast(page, /远程内容已变化，请重新预览后安装。/);
  await button(page, "重新预览").click();
  await confirmDownload(page);

  await pressOnCard(page, "甲", "下载");
  await button(page, "查看条目预览").click();
  await text(page, "1. 埋线 · 正文").waitFor();
  await expectAccessible(page);
  await confirmDownload(page);
  await pressOnCard(page, "甲", "下载");
  // The group was installed a moment ago and has not changed, so there is nothing to download
  // again.
  await text(page, "相同版本已安装。").waitFor();
  expect(await button(page, "确认下载").isDisabled()).toBe(true);
  await button(page, "返回技能广场").click();

  await button(page, "筛选").click();
  await choose(page, "内容类型", "技能库");
  await choose(page, "技能分类", "通用");
  // The number counts the filters that are set: the type and the category.
  await button(page, "筛选 · 2").waitFor();
  await expectAccessible(page);
  await button(page, "应用筛选").click();
  // Of the two libraries, 伏笔 was seeded under "plot", so 节奏 alone passes both filters.
  await text(page, "共 1 项内容").waitFor();
  await pressOnCard(page, "节奏", "下载");
  await confirmDownload(page);
  // A refresh that can't reach the service must keep the earlier list and say that it is an old
  // one.
  service.faults.offline = true;
  await button(page, "刷新").click();
  await text(page, "共 1 项内容 · 显示上次加载结果").waitFor();
  service.faults.offline = false;

  // The login expires under the form, which comes back with the same user.
  await button(page, "发布内容").click();
  await choose(page, "发布内容类型", "技能库");
  await choose(page, "选择本地分享内容", "节奏");
  await field(page, "发布标题").fill("我的节奏");
  await choose(page, "编辑技能条目", "2. 转折");
  // This edit is made in the publishing form and is meant for the shared copy alone.
  await field(page, "转折发布正文").fill("只改分享的这一份。");
  await expectAccessible(page);
  await button(page, "预览发布内容").click();
  // The login is revoked between the preview and the submit, so the submit is what discovers it.
  service.accounts.revokeTokens();
  await button(page, "提交审核").click();
  await signIn(page, "ann");
  await button(page, "预览发布内容").click();
  await button(page, "2. 转折").click();
  // The edited entry is still in the form after signing in again; a form filled afresh would show
  // the installed text.
  await text(page, "只改分享的这一份。").waitFor();
  await expectAccessible(page);
  await button(page, "提交审核").click();
  await text(page, "待审核 · 已启用").waitFor();
  // The first entry keeps its seeded text and the second has the edit. toMatchObject ignores other
  // fields but does compare the length of the array, so there are exactly two entries.
  expect(service.skills.all.at(-1)?.content).toMatchObject({
    title: "我的节奏",
    entries: [{ body: "正文 0" }, { body: "只改分享的这一份。" }],
  });

  await pressOnCard(page, "我的节奏", "修改");
  await field(page, "发布简介").fill("第二版");
  await button(page, "预览发布内容").click();
  await button(page, "保存并重新审核").click();
  // Saving a change raises the version to 2, with the same two entries.
  await text(page, "ann · v2 · 2 条技能").waitFor();
  await pressOnCard(page, "我的节奏", "停用");
  await text(page, "待审核 · 已停用").waitFor();
  await expectAccessible(page);
  await pressOnCard(page, "我的节奏", "删除发布");
  await button(page, "确认删除发布").click();
  await text(page, /^已删除 · 已停用 · 保留至 \d/).waitFor();

  await button(page, "退出登录").click();
  await text(page, "欢迎回来").waitFor();
  await button(page, "返回工作区").click();
  await button(page, "打开导航").click();
  // Signing out leaves installed content in place: the group 甲 is still listed in the drawer.
  await button(page, /^甲，已/).waitFor();
});

test("during a run, an author who wants to create a library is told why that can't be", async () => {
  const { service, app } = await startOfficialHost();
  const ann = service.accounts.add("ann", PASSWORD);
  service.skills.seed(ann, publishedSkill("白描"));
  const model = await startModelServer({});
  onTestFinished(model.close);
  const page = await open(app);
  await addModel(page, "主力", model.baseUrl, app);
  // The reply never finishes, so the run is still going when the author tries to create the
  // library.
  model.reply({ text: "门外有人", cut: "hang" });
  await sendPrompt(page, "写一个开头");
  await openFromDrawer(page, /^技能广场/);
  await signIn(page, "ann");
  await pressOnCard(page, "白描", "下载");
  await button(page, "创建并选择技能库").click();
  await expectToast(page, "提醒：作品正在生成或保存，请完成后再创建。");
});

test("a team is installed, updated and shared, and feedback is sent with a picture", async () => {
  const { service, app } = await startOfficialHost();
  service.accounts.add("ann", PASSWORD);
  const team = service.teams.seed(service.accounts.add("bob", PASSWORD), publishedTeam("审稿团"));
  const page = await open(app);

  await openFromDrawer(page, /^团队广场/);
  await signIn(page, "ann");
  await button(page, "查看审稿团详情").click();
  await button(page, "查看审稿的提示词").click();
  await text(page, "你是审稿人。").waitFor();
  await button(page, "点赞").click();
  await button(page, "取消点赞").waitFor();
  await expectAccessible(page);
  await button(page, "返回团队广场").click();
  await text(page, "已点赞 · 1").waitFor();
  await button(page, "安装审稿团").click();
  await button(page, "已安装审稿团").waitFor();
  // Raises the version in the service directly. The page learns of it through the refresh, and
  // then offers an install again.
  team.version = 2;
  await button(page, "刷新").click();
  await button(page, "安装 v2审稿团").click();
  // The newer version arrives as a second team with "(2)" in its name, so the copy installed
  // before is not overwritten.
  await expectToast(page, /已安装为「审稿团 \(2\)」，可在智能体团队中启用。/);
  await expectAccessible(page);

  await button(page, "我的发布").click();
  await button(page, "发布第一个团队").click();
  await choose(page, "本地团队", "审稿团");
  await field(page, "团队简介").fill("适合短篇。");
  await expectAccessible(page);
  await button(page, "提交审核").click();
  await expectToast(page, /团队已提交审核并开启展示，审核通过后会在广场显示。/);
  await button(page, "更新版本").click();
  await button(page, "提交新版本").click();
  // The first submit made version 1, and the update makes it 2.
  await text(page, /^v2 · 广场可见/).waitFor();
  await page.getByRole("switch", { name: "审稿团在广场显示" }).click();
  await text(page, /^v2 · 未在广场显示/).waitFor();
  await expectAccessible(page);
  await button(page, "删除发布审稿团").click();
  await button(page, "删除发布").click();
  await text(page, /^保留至 \d/).waitFor();

  await button(page, "返回工作区").click();
  await openFromDrawer(page, /打开作者菜单$/);
  await button(page, "反馈").click();
  await button(page, "新功能探讨").click();
  await field(page, "反馈内容").fill("希望能导出大纲。");
  // A screenshot of the page itself serves as the picture, so no image file is needed.
  const buffer = await page.screenshot();
  const chooser = await openFilePicker(page, "选择图片");
  await chooser.setFiles({ name: "screen.png", mimeType: "image/png", buffer });
  await button(page, "移除截图 1").waitFor();
  await expectAccessible(page);
  // Leaving the page must not lose the draft: the picture has to be there on return, though it was
  // never sent.
  await button(page, "返回工作区").click(); // to look something up
  await openFromDrawer(page, /打开作者菜单$/);
  await button(page, "反馈").click();
  await button(page, "移除截图 1").waitFor();
  // The login ends before the submit. The text and the picture must survive the failed attempt and
  // the new sign-in, so that a second press is enough.
  service.accounts.revokeTokens();
  await button(page, "提交反馈").last().click();
  await expectToast(page, /登录已失效/);
  await signIn(page, "ann");
  await button(page, "移除截图 1").waitFor();
  await button(page, "提交反馈").last().click();
  await text(page, "新功能探讨 · 待处理").waitFor();
  // An array in toMatchObject has to have the same length, so this also shows that the refused
  // attempt left no second entry.
  expect(service.feedback.all).toMatchObject([
    { content: "希望能导出大纲。", images: [expect.stringMatching(/^\/9j\//)] },
  ]);
  service.feedback.replyToAll("下个版本就有。");
  await button(page, "刷新反馈").click();
  await text(page, "下个版本就有。").waitFor();
  await button(page, "查看截图（1）").click();
  await page.getByRole("img", { name: "反馈截图 1" }).first().waitFor();
  await expectAccessible(page);
});

test("an edited publication outlasts the look whether it arrived, which asks the service", async () => {
  const { service, app } = await startOfficialHost();
  const bob = service.accounts.add("bob", PASSWORD);
  service.accounts.add("ann", PASSWORD);
  service.skills.seed(bob, publishedLibrary("节奏", ["开场"]));
  service.teams.seed(bob, publishedTeam("审稿团"));
  const page = await open(`${app}/marketplace`);
  await signIn(page, "ann");
  await pressOnCard(page, "节奏", "下载");
  await confirmDownload(page);
  await button(page, "我的发布").click();
  await text(page, "没有找到内容").waitFor();

  await button(page, "发布内容").click();
  await choose(page, "发布内容类型", "技能库");
  await choose(page, "选择本地分享内容", "节奏");
  await field(page, "发布标题").fill("我的节奏");
  await button(page, "预览发布内容").click();
  // The connection breaks during the submit, after the service has taken the publication: its card
  // appears below, although the page could not know the result.
  service.faults.next("POST", /skill/).cutOff();
  await button(page, "提交审核").click();
  await expectToast(page, /提交结果尚未确认/);
  await button(page, "返回修改").click();
  await button(page, "我的发布").click();
  await card(page, "我的节奏").waitFor();
  await button(page, "发布内容").click();
  // Finding the publication in the list does not clear the form; what was typed stays until the
  // author decides.
  expect(await field(page, "发布标题").inputValue()).toBe("我的节奏");

  // A search made while a display switch is being saved stays.
  await button(page, "我的发布").click();
  // Holds back the answer to the switch. Waiting for held.arrived makes sure that the request is
  // under way before the search begins.
  const held = service.faults.next("PUT", "/enabled").hold();
  await pressOnCard(page, "我的节奏", "停用");
  await held.arrived;
  await field(page, "搜索技能广场").fill("没有的");
  await page.keyboard.press("Enter");
  await text(page, "没有找到内容").waitFor();
  held.release();
  await expectToast(page, /已停用广场展示。/);
  // Checked again after the late answer, which must not replace the search result with the list
  // from before.
  await text(page, "没有找到内容").waitFor();

  await page.goto(`${app}/settings/agent-team-plaza`);
  await button(page, "安装审稿团").click();
  await button(page, "已安装审稿团").waitFor();
  await button(page, "发布团队").click();
  await choose(page, "本地团队", "审稿团");
  await field(page, "团队简介").fill("适合短篇。");
  // Here the service can't be reached at all, so nothing arrives. The page shows the same
  // uncertain message as for the broken connection, and the list of publications then tells the
  // two cases apart.
  service.faults.offline = true;
  await button(page, "提交审核").click();
  await expectToast(page, /提交结果尚未确认/);
  service.faults.offline = false;
  await button(page, "我的发布").click();
  await text(page, "还没有发布过团队").waitFor();
  await button(page, "发布团队").click();
  // Nothing was published, so the kept text is what the author needs for another attempt.
  expect(await field(page, "团队简介").inputValue()).toBe("适合短篇。");
});

test("what is published is the text of today, under what was typed in the form", async () => {
  const { service, app } = await startOfficialHost();
  const ann = service.accounts.add("ann", PASSWORD);
  service.skills.seed(ann, publishedLibrary("节奏", ["开场"]));
  const page = await open(app);
  await openFromDrawer(page, /^技能广场/);
  await signIn(page, "ann");
  await pressOnCard(page, "节奏", "下载");
  await confirmDownload(page);
  await button(page, "发布内容").click();
  await choose(page, "选择本地分享内容", "节奏 / 开场");
  await field(page, "发布标题").fill("慢开场");

  await button(page, "返回工作区").click();
  await openFromDrawer(page, "通用技能库，已折叠");
  await button(page, "节奏，已折叠").click();
  await button(page, "打开开场").click();
  await waitForDocument(page, "开场");
  // Changes the local document while the form waits in the background. The title in the form was
  // typed by hand, but the body was not.
  await manuscript(page).fill("改好的正文");

  await openFromDrawer(page, /^技能广场/);
  // A field that nobody edited follows the document, while the typed title below stays as it was.
  await expect.poll(() => field(page, "发布技能正文").inputValue()).toBe("改好的正文");
  expect(await field(page, "发布标题").inputValue()).toBe("慢开场");
  await button(page, "预览发布内容").click();
  await button(page, "提交审核").click();
  await pressOnCard(page, "慢开场", "修改");
  // The summary is the one field changed here, so it is the one that must survive when the newer
  // version is read.
  await field(page, "发布简介").fill("只写开场。");

  // Another device publishes a newer version while the form waits.
  await button(page, "我的发布").click();
  const published = required(service.skills.all.at(-1));
  published.content = { ...published.content, title: "新开场" };
  await button(page, "刷新").click();
  // The pattern ends with the id, so that it matches requests for this publication and not those
  // for the list.
  const detail = new RegExp(`/${published.id}$`);
  // The faults apply in turn: the first request for the details goes through as usual, and the
  // next is refused. That is why the author has to ask for the latest content by hand.
  service.faults.next("GET", detail).intercept((carryOut) => carryOut());
  service.faults.next("GET", detail).refuse(500);
  await pressOnCard(page, "新开场", "修改");
  await button(page, "重新读取最新内容").click();
  // The title was not edited in this form, so it takes the newer value, while the summary typed
  // earlier is kept.
  await expect.poll(() => field(page, "发布标题").inputValue()).toBe("新开场");
  await button(page, "预览发布内容").waitFor();
  expect(await field(page, "发布简介").inputValue()).toBe("只写开场。");
  await button(page, "取消编辑").click();
  // Cancelling asks for confirmation, because the form holds text that is not saved.
  await button(page, "放弃填写").click();
  await card(page, "新开场").waitFor();
});

test("a library of 4,096 entries is read, previewed and paged past without drawing them all", async () => {
  const { service, app } = await startOfficialHost();
  const ann = service.accounts.add("ann", PASSWORD);
  for (let at = 1; at <= 21; at++) service.skills.seed(ann, publishedSkill(`技能${at}`));
  // All entries share one name, so they can be told apart by number alone. The library is seeded
  // last and stands among the first cards.
  service.skills.seed(ann, publishedLibrary("大库", Array(4096).fill("同名")));
  const page = await open(new URL("/marketplace", app).href);
  await signIn(page, "ann");

  await button(page, "查看大库详情").click();
  await button(page, "查看技能库条目").click();
  await radio(page, "2. 同名").waitFor();
  // A bound well below 4096 shows that just the rows near the visible part exist in the page.
  expect(await page.getByRole("radio").count()).toBeLessThan(100);
  await scrollTo(page, radio(page, "60. 同名"), page.getByRole("radiogroup"));
  await radio(page, "60. 同名").click();
  // Entries are numbered from 1 and their seeded texts from 0, so entry 60 has the text 59.
  await text(page, "正文 59").waitFor();
  await button(page, "下载到本地").click();
  await button(page, "查看条目预览").click();
  await text(page, "2. 同名 · 正文").waitFor();
  expect(await text(page, /同名 · 正文$/).count()).toBeLessThan(200);
  await button(page, "返回技能广场").click();

  // The pointer rests on the first card, and the wheel then moves the page down to the pager.
  await scrollTo(page, card(page, "技能3"), card(page, "大库"));
  await button(page, "下一页").click();
  // 21 skills and one library make 22. The newest come first, so 技能1, the oldest, falls on the
  // second page.
  await text(page, "第 2 / 2 页，共 22 项").waitFor();
  await card(page, "技能1").waitFor();
});

test("turning a page of teams or of feedback shows its beginning", async () => {
  const { service, app } = await startOfficialHost();
  const ann = service.accounts.add("ann", PASSWORD);
  // Forty-eight of each fill several pages. The newest come first: teams 48 to 25 fill the first
  // page and 24 opens the second. Feedback comes ten to a page, which gives 5 pages, with 38
  // opening the second.
  for (let at = 1; at <= 48; at++) {
    service.teams.seed(ann, publishedTeam(`团队${at}`));
    service.feedback.seed(ann, `意见${at}`);
  }
  const page = await open(new URL("/settings/agent-team-plaza", app).href);
  // The distance from the top of the window, negative for a row that has been scrolled past, and
  // undefined for one without a box.
  const topOf = async (row: Locator) => (await row.boundingBox())?.y;
  await signIn(page, "ann");
  // Goes to the end of the first page before turning. If the old scroll position were kept, the
  // first row of the next page would lie above the window.
  await scrollTo(page, text(page, "团队25"), text(page, "团队48"));
  await button(page, "下一页").click();
  await expect.poll(() => topOf(text(page, "团队24"))).toBeGreaterThan(0);

  await page.goto(new URL("/settings/feedback", app).href);
  await button(page, "我的反馈").click();
  await button(page, "下一页").click();
  await text(page, "2 / 5").waitFor();
  await expect.poll(() => topOf(text(page, "意见38"))).toBeGreaterThan(0);
});

/** Turns the wheel over a list until it has drawn the row. */
async function scrollTo(page: Page, row: Locator, list: Locator): Promise<void> {
  // The wheel acts on what lies under the mouse.
  await list.hover();
  // Each look turns the wheel 300 pixels further, in steps small enough not to jump past a row
  // that exists only while it is near the visible part. It moves downwards only, so the row must
  // lie below the starting point.
  const isDrawn = () => page.mouse.wheel(0, 300).then(() => row.isVisible());
  // Many steps may be needed, hence the longer limit.
  await expect.poll(isDrawn, { timeout: 30_000 }).toBe(true);
}

test.each(["/marketplace", "/settings/agent-team-plaza", "/settings/feedback"])(
  "without the build settings, %s says that the service is not configured",
  async (path) => {
    // Uses the address of the common app and not one from startOfficialHost, so no service is set
    // up for it. The sign-in form still appears, and the message comes once it is submitted.
    const page = await open(new URL(path, inject("app")).href);
    await signIn(page, "ann");
    await expectToast(page, /当前环境未配置技能广场服务。/);
  },
);

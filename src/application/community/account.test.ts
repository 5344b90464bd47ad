/*
 * Checks how the community account behaves when sign-ins, sign-outs and broken answers cross. Each
 * test starts its own service and app; `service.faults` makes the next matching request hang, fail
 * or lose its answer, and `service.requests` tells what was really sent. Results are read from the
 * app's state, its disk and its key store. Where timing matters, a test holds the answer, waits
 * until the request has arrived, changes the account, and only then releases it.
 */
import { inspect } from "node:util";
import { describe, expect, test, vi } from "vitest";
import { SIGNED_OUT_SESSION } from "@/domain/community/account";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryImage } from "@/platform/memory/pickers";
import {
  type CommunityApp,
  startCommunity,
  startCommunityApp,
} from "../../../tests/support/apps/community";
import { required } from "../../../tests/support/required";
import {
  PASSWORD,
  publishedSkill,
  publishedTeam,
} from "../../../tests/support/servers/publications";

const { signal } = new AbortController();
const DRAFT = {
  contentType: "skill",
  title: "开场",
  overview: "",
  stageId: "draft",
  kind: "style",
  libraryType: "long",
  content: "正文",
} as const;

test("an account is registered, survives a restart, and is signed out on both sides", async () => {
  const { service } = await startCommunity();
  const app = await startCommunityApp(service);
  await app.market.restore();
  expect(app.state.marketplaceSession).toEqual(SIGNED_OUT_SESSION);
  const email = " Cy@Example.com ";
  expect(await app.market.sendEmailCode({ email, purpose: "register" })).toEqual({
    expiresIn: 600,
    retryAfter: 60,
  });
  const input = { username: "cyd", password: PASSWORD, email };
  expect(await app.market.register({ ...input, emailCode: "000000" })).toBe(false);
  expect(app.state.marketplaceError?.message).toBe("验证码错误或已失效，请重新获取。");
  const emailCode = service.accounts.emailCode("cy@example.com");
  expect(await app.market.register({ ...input, emailCode })).toBe(true);

  service.faults.offline = true;
  const restarted = await startCommunityApp(service, app.disk.afterPowerCut());
  await restarted.market.restore();
  expect(restarted.state.marketplaceError?.message).toBe("无法连接技能广场，请检查网络后重试。");
  service.faults.offline = false;
  // The failed restore must keep the stored sign-in: nobody signs in again before this second one,
  // which still finds the user.
  await restarted.market.restore();
  expect(restarted.state.marketplaceSession).toMatchObject({
    persistent: true,
    user: { displayName: "cyd" },
  });

  await restarted.market.logout();
  expect(restarted.disk.secrets.size).toBe(0);
  // The first app still holds the session it registered with. That its next request ends it shows
  // that the sign-out reached the service, and not just the other app's key store.
  await app.market.list({});
  expect(app.state.marketplaceSession).toEqual(SIGNED_OUT_SESSION);
});

test("an address is bound to the signed-in account", async () => {
  const { service, app } = await startCommunity();
  const email = "ann@example.com";
  await app.market.sendEmailCode({ email, purpose: "account" });
  expect(await app.market.bindEmail({ email, emailCode: service.accounts.emailCode(email) })).toBe(
    true,
  );
  expect(app.state.marketplaceSession?.user).toMatchObject({
    email,
    emailVerifiedAt: expect.any(String),
  });
});

test("a key store that refuses: the sign-in holds for this run, and the sign-out can be retried", async () => {
  const { app } = await startCommunity();
  const refusal = new Error("The key store is locked.");
  vi.spyOn(app.platform.secrets, "set").mockRejectedValueOnce(refusal);
  await app.signIn("bob");
  expect(app.state.marketplaceSession).toMatchObject({ authenticated: true, persistent: false });
  expect(app.disk.secrets.size).toBe(0);

  // Refuses only the first delete; the next one reaches the real key store, so the second sign-out
  // can clear the flag.
  vi.spyOn(app.platform.secrets, "delete").mockRejectedValueOnce(refusal);
  // The list's 401 changes the account once more, which must not leave the sign-out pending.
  await Promise.all([app.market.logout(), app.market.list({})]);
  expect(app.state).toMatchObject({ marketplaceSignOutFailed: true, marketplacePending: false });
  await app.market.logout();
  expect(app.state).toMatchObject({ marketplaceSignOutFailed: false, marketplacePending: false });
});

test("the token and the password are in no file, note, state or log", async () => {
  // The spies are set before the app starts, so that what it logs while starting is searched too.
  const logs = (["log", "info", "debug", "warn", "error"] as const).map((level) =>
    vi.spyOn(console, level),
  );
  const { service, app, bob } = await startCommunity();
  await app.plaza.install(service.teams.seed(bob, publishedTeam("审读")).id);
  // A publication that loses its answer takes the error path, where a request's details could
  // easily slip into a log or the state.
  service.faults.next("POST", "/skills").cutOff();
  await app.market.publish(DRAFT);

  const token = required(service.requests.at(-1)?.token);
  // Shows that the token searched for is the one really in use; without this, finding it nowhere
  // would prove nothing.
  expect([...app.disk.secrets.values()].join()).toContain(token);
  const kept = [app.disk.root, app.disk.notes, app.state, logs.map((log) => log.mock.calls)];
  // The limits are lifted because `inspect` by default stops at depth 2, 100 array items and 10000
  // characters, and could cut off the very text searched for. Finding the team's title shows that
  // the search reaches the installed files.
  const text = inspect(kept, { depth: null, maxStringLength: null, maxArrayLength: null });
  expect(text).toContain("审读");
  expect(text).not.toMatch(new RegExp(`${token}|${PASSWORD}`));
  expect(service.requests.find(({ path }) => path.endsWith("/download"))?.token).toBeUndefined();
  vi.restoreAllMocks();
});

test.each<[string, (app: CommunityApp) => Promise<unknown>]>([
  ["the marketplace's list", ({ market }) => market.list({ page: 2 })],
  ["a publication", ({ market }) => market.publish(DRAFT)],
  ["the plaza", ({ plaza }) => plaza.like({ id: "a", liked: true })],
  ["feedback", ({ feedback }) => feedback.submit({ content: "好", images: [] }, signal)],
])("a revoked token that %s meets signs out everywhere", async (_, act) => {
  const { service, app } = await startCommunity();
  // Fills `marketplacePage`, so that the null below shows the page was dropped.
  await app.market.list({});
  service.accounts.revokeTokens();
  const result = await act(app);

  expect(JSON.stringify([result, app.state.lastError])).toMatch(/广场登录已失效，请重新登录。/);
  expect(app.state).toMatchObject({
    marketplaceSession: SIGNED_OUT_SESSION,
    marketplacePage: null,
  });
  expect(app.disk.secrets.size).toBe(0);
  // From here on nothing may be sent: without a session, each of the three calls is settled inside
  // the app.
  const sent = service.requests.length;
  expect(await app.plaza.list({}, false, signal)).toMatchObject({
    error: { message: "请先登录广场账号。" },
  });
  expect(await app.feedback.list(1, signal)).toMatchObject({
    error: { message: "请先登录账号。" },
  });
  await app.market.list({ page: 3 });
  expect(service.requests).toHaveLength(sent);
});

// The same user's next sign-in is the hard case: comparing user names would let the late answer
// through, so it has to belong to the same sign-in, not just the same user.
describe.each([
  ["a sign-out", null],
  ["another user's sign-in", "bob"],
  ["the same user's next sign-in", "ann"],
])("after %s, nothing is changed by a late", (_, next) => {
  describe.each(["answer", "401"])("%s", (kind) => {
    test.each<[string, string, string, (app: CommunityApp) => Promise<unknown>]>([
      ["to a list", "GET", "/skill-content", ({ market }) => market.list({})],
      ["to a publication", "POST", "/skills", ({ market }) => market.publish(DRAFT)],
      ["to the plaza's list", "GET", "/agent-teams", ({ plaza }) => plaza.list({}, false, signal)],
      ["to a team's install", "GET", "/agent-teams/.+", ({ plaza }) => plaza.install("team")],
      ["to feedback", "GET", "/feedback", ({ feedback }) => feedback.list(1, signal)],
    ])("%s", async (_, method, path, act) => {
      const { service, app, bob } = await startCommunity();
      Object.assign(service.teams.seed(bob, publishedTeam("审读")), { id: "team" });
      if (kind === "401") service.accounts.revokeTokens();
      const held = service.faults.next(method, path).hold();
      const late = act(app);
      // The request has to be out, with the old session's token, before the sign-out; otherwise
      // the call might be refused without ever being sent.
      await held.arrived;
      await app.market.logout();
      if (next) await app.signIn(next);
      // Taken while the late call is still pending, so its pending flags may be set here; the
      // comparison below expects just these two to be reset.
      const before = app.state;
      const disk = app.disk.afterPowerCut();

      held.release();
      expect(await late).toBeFalsy();
      expect(app.state).toEqual({
        ...before,
        agentTeamPlazaPending: false,
        agentTeamPending: false,
      });
      expect(app.state.marketplaceSession?.user?.username).toBe(next ?? undefined);
      expect([app.disk.root, app.disk.secrets]).toEqual([disk.root, disk.secrets]);
    });
  });
});

test("a sign-in that is answered after a sign-out stores nothing", async () => {
  const { service } = await startCommunity();
  const app = await startCommunityApp(service, new MemoryDisk());
  const held = service.faults.next("POST", "/auth/login").hold();
  const late = app.market.login({ username: "bob", password: PASSWORD });
  await held.arrived;
  await app.market.logout();
  held.release();
  expect(await late).toBe(false);
  // The late token is discarded and `lastError` stays null: the author has signed out, so there is
  // no failure to report.
  expect(app.state).toMatchObject({ marketplaceSession: SIGNED_OUT_SESSION, lastError: null });
  expect(app.disk.secrets.size).toBe(0);
});

// When the answer is lost, the app can't know whether the service made the change. Sending again
// could publish twice, so it must send once and point the author to the list of their own
// publications or feedback.
describe.each(["cutOff", "cutOffMidway"] as const)(
  "with its answer %s, sent once and unconfirmed:",
  (fault) => {
    const REF = { contentType: "skill", id: "mine" } as const;
    const TEAM = { teamId: "", title: "审读", overview: "" };
    // A team is published from one installed locally, so its id must come from an install. That
    // install fetches with GET, and doesn't use up the fault set for a POST or PUT.
    const installedTeam = async ({ plaza }: CommunityApp) =>
      required(await plaza.install("mine")).teamId;

    test.each<[string, string, (app: CommunityApp) => Promise<unknown>]>([
      ["POST", "/skills", ({ market }) => market.publish(DRAFT)],
      ["PUT", "/skills/mine", ({ market }) => market.publish(DRAFT, "mine")],
      ["PUT", "/skill/mine/enabled", ({ market }) => market.setEnabled({ ...REF, enabled: false })],
      ["DELETE", "/skill/mine", ({ market }) => market.delete(REF)],
      [
        "POST",
        "/agent-teams",
        async (app) => app.plaza.publish({ ...TEAM, teamId: await installedTeam(app) }),
      ],
      [
        "PUT",
        "/agent-teams/mine",
        async (app) => app.plaza.publish({ ...TEAM, teamId: await installedTeam(app) }, "mine"),
      ],
      [
        "PUT",
        "/agent-teams/mine/enabled",
        ({ plaza }) => plaza.setEnabled({ id: "mine", enabled: false }),
      ],
      ["DELETE", "/agent-teams/mine", ({ plaza }) => plaza.delete("mine")],
      [
        "POST",
        "/me/feedback",
        ({ feedback }) => feedback.submit({ content: "好", images: [] }, signal),
      ],
    ])("%s %s", async (method, path, act) => {
      const { service, app, bob } = await startCommunity();
      await app.signIn("bob");
      Object.assign(service.skills.seed(bob, publishedSkill("旧")), { id: "mine" });
      Object.assign(service.teams.seed(bob, publishedTeam("旧")), { id: "mine" });
      service.faults.next(method, path)[fault]();

      const result = await act(app);
      expect(JSON.stringify(result || app.state.lastError)).toMatch(
        /提交结果尚未确认，请到“我的(发布|反馈)”/,
      );
      expect(
        service.requests.filter((one) => one.method === method && one.path.endsWith(path)),
      ).toHaveLength(1);
    });
  },
);

test("feedback goes out once with its picture, and comes back with the reply", async () => {
  const { service, app } = await startCommunity();
  const { feedback } = app;
  app.platform.pickers.imageChoices.push([memoryImage("a", 4000, 3000)]);
  // The picture is scaled to 1600 on its longer side: 4000 / 2.5 = 1600 and 3000 / 2.5 = 1200.
  const data = btoa("a 1600x1200");
  expect(await feedback.pick(signal)).toEqual({ value: data });
  for (const input of [
    { content: " ", images: [] },
    { content: "好", images: ["a=b"] },
  ]) {
    expect(await feedback.submit(input, signal)).toMatchObject({
      error: { code: "configuration" },
    });
  }
  const input = { content: " 闪退 ", images: [data] };
  // A 502 leaves it open whether the service got the feedback, so it is reported like a lost
  // answer.
  service.faults.next("POST", "/feedback").refuse(502);
  expect(JSON.stringify(await feedback.submit(input, signal))).toContain("提交结果尚未确认");

  const [, secondTap] = await Promise.all([
    feedback.submit(input, signal),
    feedback.submit(input, signal),
  ]);
  // The second call, made while the first is still running, gives null, and the service ends up
  // with one entry after three attempts.
  expect(secondTap).toBeNull();
  expect(service.feedback.all).toMatchObject([
    { tag: "", content: "闪退", client_platform: "android" },
  ]);
  service.feedback.replyToAll("已修复");
  expect(await feedback.list(1, signal)).toMatchObject({
    value: { pageSize: 10, items: [{ status: "done", reply: "已修复", images: [{ id: "0" }] }] },
  });
  const target = { feedbackId: required(service.feedback.all[0]).id, imageId: "0" };
  expect(await feedback.image(target, signal)).toEqual({
    value: { contentType: "image/jpeg", data },
  });
  // Valid JSON whose item lacks its fields: it must end as an error, not as a broken entry in the
  // list.
  service.faults.next("GET", "/feedback").answerWith('{"data":{"items":[{}]}}');
  expect(await feedback.list(1, signal)).toMatchObject({
    error: { message: "反馈服务返回了无效数据，请稍后重试。" },
  });
});

/*
 * Exercises the plaza actions through a started community app and a test service whose records can
 * be seeded, approved or made to fail. The first test follows one local team through publishing,
 * approval, installing and a second version. The second installs teams seeded for another user.
 * Both check the returned value together with the app state, because a refused action returns null
 * and leaves its reason in `agentTeamPlazaError`.
 */
import { expect, test } from "vitest";
import { agentTeamCustomModelCount } from "@/domain/community/plaza/shared-team";
import { createAgentTeam, teamMembers, withTeamMembers } from "@/domain/teams/profile";
import { startCommunity } from "../../../tests/support/apps/community";
import { member } from "../../../tests/support/apps/team";
import { required } from "../../../tests/support/required";
import { publishedTeam } from "../../../tests/support/servers/publications";
import { appStorageOn } from "../../../tests/support/storage/workspace";

const { signal } = new AbortController();
const OWN_MODEL = { modelMode: "custom", modelId: "mine", thinkingLevel: "off", temperature: 1 };
/**
 * Holds two custom models, one for the member and one for its draw evaluator, hence the count of 2
 * below.
 */
const WITH_OWN_MODELS = { ...OWN_MODEL, draw: { enabled: false, evaluator: OWN_MODEL } };

test("a team is shared without its own models, and installed once for each version", async () => {
  const { service, app } = await startCommunity();
  const { plaza } = app;
  const local = withTeamMembers(createAgentTeam("local", "Edit", "short"), [
    member("a", WITH_OWN_MODELS),
  ]);
  const { agentTeams } = appStorageOn(app.platform);
  await agentTeams.update((catalog) => ({ ...catalog, teams: [...catalog.teams, local] }));
  expect(agentTeamCustomModelCount(local.settings)).toBe(2);

  const input = { teamId: "local", title: "edit", overview: "" };
  expect(await plaza.publish({ ...input, teamId: "default-long" })).toBeNull();
  expect(app.state.agentTeamPlazaError?.message).toBe("团队还没有子智能体，添加成员后再发布。");
  const { id, ...published } = required(await plaza.publish(input));
  expect(published).toMatchObject({ status: "pending", enabled: true, memberCount: 1 });
  // Searches everything the service stored, not just the answer to the publisher.
  expect(JSON.stringify(service.teams.all)).not.toMatch(/modelId|thinkingLevel|temperature/);
  // The publication is still pending here, so even its publisher can't install it before
  // `approveAll`.
  expect(await plaza.install(id)).toBeNull();
  expect(app.state.agentTeamPlazaError?.message).toBe("团队不存在或已下架，请刷新团队广场。");

  service.teams.approveAll();
  // The local team is called Edit, so the title gets a number although the two differ in case.
  expect(await plaza.install(id)).toMatchObject({ teamName: "edit (2)", downloadCounted: true });
  expect(await plaza.install(id)).toBeNull();
  expect(app.state.agentTeamPlazaError?.message).toBe("该版本已安装为「edit (2)」。");
  // With the id this becomes version 2, which may be installed beside version 1.
  await plaza.publish(input, id);
  service.teams.approveAll();
  await plaza.install(id);
  expect(await agentTeams.load()).toEqual(app.state.agentTeamCatalog);
  expect(app.state.agentTeamCatalog?.teams.slice(-3)).toMatchObject([
    local,
    { marketplaceSource: { teamId: id, version: 1 } },
    { name: "edit (3)", marketplaceSource: { version: 2 } },
  ]);

  expect(await plaza.like({ id, liked: true })).toEqual({ liked: true, likeCount: 1 });
  // Two installs succeeded, and the refused ones did not add to the count.
  expect(await plaza.list({ workspaceType: "short", sort: "likes" }, false, signal)).toMatchObject({
    page: { items: [{ likedByMe: true, downloadCount: 2 }] },
  });
  // Only the request that enables the team fails, so `publish` still returns the publication, but
  // disabled.
  service.faults.next("PUT", "/enabled").refuse(500);
  expect(await plaza.publish(input)).toMatchObject({ enabled: false });
});

test("a stranger's team gets no own model, no search of its own and no broken name, or is refused", async () => {
  const { service, app, bob } = await startCommunity();
  const install = (...team: Parameters<typeof publishedTeam>) =>
    app.plaza.install(service.teams.seed(bob, publishedTeam(...team)).id);

  const result = required(
    await install(`a${"😀".repeat(100)}`, { ...WITH_OWN_MODELS, webSearchMode: "on" }),
  );
  // One letter and 39 emoji make 79 UTF-16 units. An emoji takes two, so a cut at 80 would leave
  // half of one.
  expect(result.teamName).toBe(`a${"😀".repeat(39)}`);
  expect(JSON.stringify(result.catalog.teams.flatMap(teamMembers))).not.toMatch(
    /modelId|webSearchMode/,
  );
  expect(await install("新版", { futureSetting: true })).toBeNull();
  expect(app.state.agentTeamPlazaError?.message).toContain("当前版本无法识别的配置");

  // Imitates a team save under way: the refused install must leave both this flag and the catalog
  // as they were.
  app.store.setState({ agentTeamPending: true });
  expect(await install("稍后")).toBeNull();
  expect(app.state).toMatchObject({
    agentTeamPending: true,
    agentTeamPlazaError: { message: "智能体团队正在保存，请稍后再安装。" },
    agentTeamCatalog: result.catalog,
  });
});

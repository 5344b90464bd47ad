/*
 * Drives the marketplace actions through a whole app started by `startCommunity`, against a
 * service that the tests seed with publications. Most tests seed something, preview and install it
 * through the `install` helper, and then read the app's state or the requests that the service
 * received. Faults queued on the service hold, refuse or replace its next answer, so that a test
 * can act in the middle of an operation. The cases cover installing, odd or oversized content,
 * publishing a local group, and the caching of listed pages.
 */
import { describe, expect, test } from "vitest";
import type { MarketplaceContentType } from "@/domain/community/marketplace/content";
import type { MarketplaceInstallRequest } from "@/domain/community/marketplace/install";
import { publishedContentDraft } from "@/domain/community/marketplace/publish-draft";
import { type CommunityApp, startCommunity } from "../../../tests/support/apps/community";
import { doneValue } from "../../../tests/support/apps/outcome";
import { utf8Files } from "../../../tests/support/disk/utf8-files";
import { required } from "../../../tests/support/required";
import {
  publishedGroup,
  publishedLibrary,
  publishedSkill,
} from "../../../tests/support/servers/publications";
import { STYLE_SKILLS } from "../../../tests/support/storage/libraries";

type Published = {
  readonly id: string;
  readonly content: { readonly type: MarketplaceContentType };
};

const refOf = ({ id, content }: Published) => ({ contentType: content.type, id });
const libraries = (app: CommunityApp) => required(app.state.catalogLibraries).skills;
/**
 * The actions clear the error when they start, so this tells of the latest one; it is undefined if
 * that one did not fail.
 */
const errorOf = (app: CommunityApp) => app.state.marketplaceError?.message;

/**
 * Previews first, because a request must carry the fingerprint of what was previewed. A failed
 * preview ends here as a falsy result, with its error left in the state. `choices` are spread last
 * and can add a target library or override the rest.
 */
async function install(
  app: CommunityApp,
  item: Published,
  choices?: Partial<MarketplaceInstallRequest>,
) {
  const preview = await app.market.preview(refOf(item));
  return (
    preview &&
    app.market.install({ ref: preview.ref, fingerprint: preview.fingerprint, ...choices })
  );
}

describe("installs", () => {
  test("a group becomes one library for each kind, once for each version", async () => {
    const { service, app, bob } = await startCommunity();
    // The two plot libraries bracket one without a kind. They are merged into a single plot
    // library, where the second 甲 is renamed 甲 (2), and the other one becomes the general library.
    const members = [
      publishedLibrary("一", ["甲"], "plot"),
      publishedLibrary("二"),
      publishedLibrary("三", ["甲"], "plot"),
    ];
    const group = service.skills.seed(
      bob,
      publishedGroup(
        "组",
        members.map((one) => service.skills.seed(bob, one)),
      ),
    );
    expect((await app.market.preview(refOf(group)))?.orderNotice).toContain("按分类归并");

    const result = await install(app, group);
    expect(result).toMatchObject({ alreadyInstalled: false, downloadCounted: true });
    const shown = libraries(app).map(
      ({ title, entries }) => `${title}: ${entries.map((one) => one.title)}`,
    );
    // Sorted, so that the test does not depend on the order of the catalog.
    expect(shown.sort()).toEqual(["组 · 剧情: 甲,甲 (2)", "组 · 通用: 开场"]);
    // The general library comes first in the ids although a plot library is first in the group.
    const [general, plot] = required(result).libraryIds;
    expect(app.state.catalogLibraries?.skillGroups).toMatchObject([
      { title: "组", members: { general, plot } },
    ]);

    // Installing the same version again neither adds libraries nor counts a download, so the
    // counter stays at 1.
    expect(await install(app, group)).toMatchObject({
      alreadyInstalled: true,
      downloadCounted: false,
    });
    expect(group.downloads).toBe(1);
    // A higher version is installed beside the old one, hence the title ending in (2). The refused
    // download count does not undo the install; it only turns `downloadCounted` to false.
    group.version = 2;
    service.faults.next("POST", "/download").refuse(500);
    expect(await install(app, group)).toMatchObject({
      alreadyInstalled: false,
      downloadCounted: false,
    });
    expect(libraries(app).map(({ title }) => title)).toContain("组 · 通用 (2)");
  });

  test("single skills go into the chosen library, and can be published from there", async () => {
    const { service, app, bob } = await startCommunity();
    doneValue(await app.state.createCatalogLibrary(STYLE_SKILLS));
    for (const text of ["一", " 二\r\n"]) {
      // Read afresh in each round, as the request must name the revision that the previous install
      // left behind.
      const { id: targetLibraryId, revision: expectedRevision } = required(libraries(app)[0]);
      await install(app, service.skills.seed(bob, publishedSkill("开场", text)), {
        targetLibraryId,
        expectedRevision,
      });
    }
    const { id: libraryId, entries } = required(libraries(app)[0]);
    const draft = await app.market.source({
      contentType: "skill",
      libraryId,
      entryId: required(entries[1]).id,
    });
    // Both skills are called 开场, so the second became 开场 (2). Its leading space and CRLF must
    // survive storage and reading back unchanged.
    expect(draft).toMatchObject({ title: "开场 (2)", content: " 二\r\n", kind: "style" });
  });

  test("what was typed is saved first, and an open library can be edited afterwards", async () => {
    const { service, app, bob } = await startCommunity();
    await install(app, service.skills.seed(bob, publishedLibrary("库")));
    const { id: libraryId, entries } = required(libraries(app)[0]);
    const entryId = required(entries[0]).id;
    const stored = () => app.market.source({ contentType: "skill", libraryId, entryId });
    doneValue(await app.state.openLibrary({ domain: "skill", libraryId, entryId }));
    app.state.updateLibraryDocument("之前");
    // Nothing was saved explicitly: `source` itself stores the typed text before it reads the
    // library.
    expect(await stored()).toMatchObject({ content: "之前" });

    // Holds the install at its download count, which leaves time to type and to log out while it
    // is still running.
    const held = service.faults.next("POST", "/download").hold();
    const installing = install(app, service.skills.seed(bob, publishedSkill("新")), {
      targetLibraryId: libraryId,
      expectedRevision: required(libraries(app)[0]).revision,
    });
    await held.arrived;
    app.state.updateLibraryDocument("期间");
    await app.market.logout();
    // Null because the logout changed the account, not because nothing was written: the two
    // entries counted at the end include the new skill.
    expect(await installing).toBeNull();
    expect(await stored()).toMatchObject({ content: "期间" });

    // Typing after the cancelled install must still reach the disk, so the interrupted operation
    // may not leave the open library stuck.
    app.state.updateLibraryDocument("之后");
    expect(await stored()).toMatchObject({ content: "之后" });
    expect(libraries(app)[0]?.entries).toHaveLength(2);
  });

  test("a skill goes into the library that the author has just been typing in", async () => {
    const { service, app, bob } = await startCommunity();
    await install(app, service.skills.seed(bob, publishedLibrary("库", ["旧"])));
    const { id: libraryId, entries } = required(libraries(app)[0]);
    const entryId = required(entries[0]).id;
    doneValue(await app.state.openLibrary({ domain: "skill", libraryId, entryId }));
    app.state.updateLibraryDocument("新文");
    const skill = service.skills.seed(bob, publishedSkill("开场"));
    const { ref, fingerprint } = required(await app.market.preview(refOf(skill)));
    // Must be read after the preview. Previewing a skill saves the typed text and reloads the
    // catalog; a revision taken earlier could be out of date and make the install fail.
    const expectedRevision = required(libraries(app)[0]).revision;
    await app.market.install({ ref, fingerprint, targetLibraryId: libraryId, expectedRevision });
    expect(errorOf(app)).toBeUndefined();
    expect(libraries(app)[0]?.entries).toHaveLength(2);
    expect(app.state.libraryDraft).toBe("新文");
  });

  test("nothing is written for a changed publication, a type not offered, or a busy workspace", async () => {
    const { service, app, bob } = await startCommunity();
    const library = service.skills.seed(bob, publishedLibrary("库"));
    const { ref, fingerprint } = required(await app.market.preview(refOf(library)));
    // Yields the result if there is one, otherwise the error message. All calls reuse the one
    // preview above, so later changes to the publication are seen as changes since that preview.
    const refusalOf = async (choices?: Partial<MarketplaceInstallRequest>) =>
      (await app.market.install({ ref, fingerprint, ...choices })) ?? errorOf(app);

    library.downloads = 9; // no part of the fingerprint
    expect(await refusalOf({ libraryTypesByKind: { general: "short" } })).toBe(
      "请选择预览中可用的作品类型。",
    );
    // This message differs from the one expected for `syncPending`, which `runLocally` throws
    // itself: a running generation passes that first check and is refused further on.
    app.store.setState({ activeRunId: "run" });
    expect(await refusalOf()).toBe("作品正在生成或保存，请完成后再同步。");
    app.store.setState({ activeRunId: null, syncPending: true });
    expect(await refusalOf()).toBe("请等待工作区保存或同步完成后再操作。");
    app.store.setState({ syncPending: false });
    library.content = publishedLibrary("库", ["改过"]);
    expect(await refusalOf()).toBe("远程内容已变化，请重新预览后安装。");
    expect(libraries(app)).toEqual([]);
    // The flags must be down again after four failures, or every later action would be refused as
    // busy.
    expect(app.state).toMatchObject({ marketplacePending: false, isSwitchingWorkspace: false });
  });
});

describe("a hostile publication", () => {
  test("with 4,096 equal titles is installed, and fills its library", {
    timeout: 120_000,
  }, async () => {
    const { service, app, bob } = await startCommunity();
    await install(
      app,
      service.skills.seed(bob, publishedLibrary("../库", Array(4096).fill("../同"))),
    );
    // The first title stays as it is and the others are numbered up to (4096), so all 4,096
    // differ.
    const titles = required(libraries(app)[0]).entries.map(({ title }) => title);
    expect([new Set(titles).size, titles.at(-1)]).toEqual([4096, "../同 (4096)"]);

    // The library is now exactly full, so a single further skill must be refused.
    const { id: targetLibraryId, revision: expectedRevision } = required(libraries(app)[0]);
    const oneMore = service.skills.seed(bob, publishedSkill("开场", "正文"));
    await install(app, oneMore, { targetLibraryId, expectedRevision });
    expect(errorOf(app)).toContain("每个资料库最多 4096 个条目");
  });

  test("with half a character, which no file can hold, is installed with a replacement", async () => {
    const { service, app, bob } = await startCommunity((platform) => ({
      ...platform,
      files: utf8Files(platform.files),
    }));
    doneValue(await app.state.createCatalogLibrary(STYLE_SKILLS));
    const { id: libraryId, revision: expectedRevision } = required(libraries(app)[0]);
    const skill = service.skills.seed(bob, publishedSkill("开场", "半\ud83d个"));
    await install(app, skill, { targetLibraryId: libraryId, expectedRevision });

    doneValue(await app.state.openLibrary({ domain: "skill", libraryId, entryId: null }));
    expect(await app.market.source({ contentType: "library", libraryId })).toMatchObject({
      entries: [{ content: "半\ufffd个" }],
    });
  });

  // The long answer is 2,097,153 bytes, one more than 2 MiB. The one with 600,000 empty objects
  // takes about 1.8 million bytes, so it stays below that size and has to be refused for its
  // format instead.
  test.each([
    ["is no JSON", "<html>", "数据格式不兼容"],
    ["is too long", " ".repeat(2_097_153), "响应超过大小限制"],
    ["has no list", '{"data":{"skills":{}}}', "技能库条目格式无效"],
    [
      "has countless faults",
      JSON.stringify({ data: { skills: Array(600_000).fill({}) } }),
      "数据格式不兼容",
    ],
  ])("whose answer %s is refused", async (_, answer, message) => {
    const { service, app } = await startCommunity();
    service.faults.next("GET", "/library/a").answerWith(answer);
    expect(await app.market.preview({ contentType: "library", id: "a" })).toBeNull();
    expect(errorOf(app)).toContain(message);
  });

  test("that nests groups, is empty, too long or would fill the memory is refused", {
    timeout: 60_000,
  }, async () => {
    const { service, app, bob } = await startCommunity();
    const groupOf = (members: Published[]) =>
      service.skills.seed(bob, publishedGroup("组", members));
    // At 2,000,000 characters this fits into one response but breaks the limit of 100,000 for a
    // skill's text. Listed 200 times in a group it would add up to 400 million characters.
    const large = service.skills.seed(bob, publishedSkill("大", "x".repeat(2_000_000)));
    const refusalOf = async (item: Published) => (await install(app, item)) ?? errorOf(app);
    expect(await refusalOf(groupOf([groupOf([])]))).toBe("技能组成员类型无效。");
    expect(await refusalOf(groupOf([]))).toBe("该内容没有可安装的技能。");
    expect(await refusalOf(large)).toContain("每个技能正文最多 100,000 字");
    expect(await refusalOf(groupOf(Array(200).fill(large)))).toBe("技能广场响应超过大小限制。");
    // Counts the requests of all four refusals together: the large group must be given up early,
    // not after fetching its 200 members.
    expect(service.requests.length).toBeLessThan(20);
  });
});

test("a local group is published, edited by its members, hidden and deleted", async () => {
  const { service, app, bob } = await startCommunity();
  const member = service.skills.seed(bob, publishedLibrary("库", ["甲", "乙"]));
  const groupId = required(
    (await install(app, service.skills.seed(bob, publishedGroup("组", [member]))))?.groupId,
  );
  const draft = required(await app.market.source({ contentType: "group", groupId }));
  // A blank title is refused with false and a message, and the unchanged draft can still be
  // published afterwards.
  expect(await app.market.publish({ ...draft, title: " " })).toBe(false);
  expect(errorOf(app)).toBe("请检查标题、技能正文和内容长度；技能库和技能组不能为空。");
  expect(await app.market.publish(draft)).toBe(true);
  expect(service.requests.at(-1)?.body).toMatchObject({
    metadata: { source: "quillmere-mobile" },
    libraries: [
      { library_type: "long", entries: [{ title: "甲", body: "正文 0" }, { title: "乙" }] },
    ],
  });

  // Lists again on each call. A successful change drops the cached pages, so this shows what the
  // service holds now.
  const mine = async () => {
    await app.market.list({ contentType: "group" }, true);
    return required(app.state.marketplacePage?.items[0]);
  };
  const { contentType, id, status } = await mine();
  expect(status).toBe("pending");
  const next = publishedContentDraft(required(await app.market.detail({ contentType, id }, true)));
  // Passing the id updates the publication, so its version becomes 2 instead of a second group
  // appearing. `itemCount` stays 1: it counts the member library, not its two skills.
  await app.market.publish({ ...next, title: "新组" }, id);
  await app.market.setEnabled({ contentType, id, enabled: false });
  expect(await mine()).toMatchObject({ title: "新组", version: 2, enabled: false, itemCount: 1 });
  await app.market.delete(await mine());
  // A deleted publication remains in the author's own list, with a date for its purge.
  expect(await mine()).toMatchObject({ status: "deleted", purgeAt: expect.any(String) });
});

test("pages are joined, superseded, cached, kept when offline, and patched by a like", async () => {
  // Added to the real time by the app's clock, so that cached pages can age without waiting.
  let later = 0;
  const { service, app, bob } = await startCommunity((platform) => ({
    ...platform,
    clock: { ...platform.clock, now: () => Date.now() + later },
  }));
  const { market } = app;
  const liked = service.skills.seed(bob, publishedSkill("雨 夜"));
  service.skills.seed(bob, publishedSkill("别的"));
  const titles = () => app.state.marketplacePage?.items.map(({ title }) => title);
  const requestsFor = async (...lists: Promise<void>[]) => {
    const before = service.requests.length;
    await Promise.all(lists);
    return service.requests.length - before;
  };

  // Keeps the first list unanswered until a newer one has been shown; its late answer must not
  // replace that page.
  const held = service.faults.next("GET", "/skill-content").hold();
  const superseded = market.list({});
  await held.arrived;
  const filter = { query: " 雨 夜 " };
  // The spaces around the query and the explicit first page make no difference, so both calls
  // share one request.
  expect(await requestsFor(market.list(filter), market.list({ ...filter, page: 1 }))).toBe(1);
  held.release();
  await superseded;
  expect(titles()).toEqual(["雨 夜"]);

  // The superseded answer was not cached, so this list has to ask again.
  expect(await requestsFor(market.list({}))).toBe(1);
  // After 30 seconds the filtered page still comes from the cache; after 61 it is requested again.
  // When that fails offline, the old page stays on screen beside the error.
  later = 30_000;
  expect(await requestsFor(market.list(filter))).toBe(0);
  later = 61_000;
  service.faults.offline = true;
  expect(await requestsFor(market.list(filter))).toBe(1);
  expect([titles(), app.state.marketplaceListError?.code]).toEqual([["雨 夜"], "network"]);
  service.faults.offline = false;
  // The clock has not moved since the failed attempt, and the list is served without another
  // request. Only `refresh` forces one.
  expect(await requestsFor(market.list(filter))).toBe(0);
  expect(await requestsFor(market.list(filter, false, { refresh: true }))).toBe(1);

  await market.list({});
  await market.like({ ...refOf(liked), liked: true });
  expect(app.state.marketplacePage?.items).toMatchObject([
    { likeCount: 0 },
    { likeCount: 1, likedByMe: true },
  ]);
  // The like patched the page on screen with the service's count and also dropped the cached
  // pages, so listing again costs a request.
  expect(await requestsFor(market.list({}))).toBe(1);
});

import { textStart } from "@/domain/core/text/cut-text";
import { stableSyncJson, syncEqual } from "@/domain/sync/canonical-json";
import type { ConversationSyncLocalState } from "@/domain/sync/conversations/local-state";
import type { ConversationGrant, ConversationSyncParts } from "@/domain/sync/conversations/ports";
import type {
  ConversationSyncBookSummary,
  ConversationSyncCommit,
} from "@/domain/sync/conversations/records";
import { checkCancelled } from "@/domain/sync/errors";
import type { SyncRuntime } from "@/domain/sync/ports";
import type { SyncDirection } from "@/domain/sync/requests";
import type { ConversationSyncIssue } from "@/domain/sync/status";
import { DamagedSyncContentError } from "@/services/sync/contents";
import type { SyncWork } from "@/services/sync/options";
import { type BookResult, syncConversationBook } from "./book";
import type { BookContext } from "./book-context";
import type { ConversationRemote, LoadedConversationCommit } from "./remote";
import { remoteConversationBooks } from "./state";

export interface ConversationRun {
  readonly parts: ConversationSyncParts;
  readonly remote: ConversationRemote;
  readonly runtime: Pick<SyncRuntime, "now">;
  readonly spaceId: string;
  readonly deviceId: string;
  readonly deviceName: string;
  readonly direction: SyncDirection;
  /** The works that are on this device and have been synced. */
  readonly works: readonly SyncWork[];
  readonly signal: AbortSignal;
  progress(title: string): void;
}

/** What a run starts from. */
interface Known {
  readonly state: ConversationSyncLocalState;
  readonly own: ConversationSyncLocalState["published"];
  readonly others: readonly LoadedConversationCommit[];
}

type Contents = Pick<ConversationSyncCommit, "books" | "receipts" | "deviceName">;

/** Syncs the conversations of the enabled works, publishes one commit, and returns the new state. */
export async function runConversationSync(
  run: ConversationRun,
  state: ConversationSyncLocalState,
): Promise<ConversationSyncLocalState> {
  const { remote, deviceId, deviceName } = run;
  const { loaded, unreadable } = await remote.commits(run.spaceId);
  const mine = loaded.find((device) => device.deviceId === deviceId);
  const others = loaded.filter((device) => device !== mine);
  const { published } = state;
  // A storage can lose a device's newest commit, or bring back an older one.
  const isLost = published !== null && (mine?.commit.sequence ?? 0) < published.commit.sequence;
  const own = mine && !isLost ? { hash: mine.hash, commit: mine.commit } : published;
  remote.hasLosses = isLost || (await isReportedDamaged(run, own, others));

  const synced = await syncBooks(run, { state, own, others });
  const { summaries, books, counts } = synced;
  const unreadableOthers = unreadable.filter((id) => id !== deviceId);
  const issues = [...unreadableOthers.map(unreadableIssue), ...synced.issues];
  // An upload takes nothing in. Noted as merged, the others' messages would be skipped from now on.
  const hasMergedAll = issues.length === 0 && run.direction !== "upload";
  const reports = await damageReports(remote, others, synced.damagedKeys);
  const receipts = hasMergedAll
    ? await receiptsFor(remote, others)
    : Object.assign({}, own?.commit.receipts, reports);

  const contents = { books: summaries, receipts, deviceName };
  // A cut upload can leave half a head, which only this device can repair.
  const isCutOff = unreadable.includes(deviceId);
  // Before it has any conversation, a device only publishes to report damage.
  const hasNews = own
    ? differs(contents, own.commit)
    : Object.keys({ ...summaries, ...reports }).length > 0;
  const mustPublish = isLost || isCutOff || hasNews;
  return {
    ...state,
    published: mustPublish ? await publish(run, contents, own?.commit) : own,
    books,
    merged: hasMergedAll
      ? Object.fromEntries(others.map((device) => [device.deviceId, device.hash]))
      : state.merged,
    remoteBooks: remoteConversationBooks(others),
    remoteDevices: others.length,
    lastRun: { at: run.runtime.now(), ...counts },
    issues,
  };
}

async function syncBooks(run: ConversationRun, known: Known) {
  const titles = new Map(run.works.map(({ key, title }) => [key, title]));
  const summaries: Record<string, ConversationSyncBookSummary> = {};
  const books = { ...known.state.books };
  /** As stored during the run. Finished works aren't in it: nothing of theirs is published yet. */
  const noted = { ...known.state.books };
  const counts = { uploaded: 0, downloaded: 0 };
  const issues: ConversationSyncIssue[] = [];
  const damagedKeys: string[] = [];
  for (const key of known.state.enabledKeys) {
    checkCancelled(run.signal);
    const title = titles.get(key);
    if (title === undefined) {
      if (known.others.some(({ commit }) => key in commit.books)) {
        issues.push({ key, title: textStart(key, 512), code: "conversationsWorkMissing" });
      }
      continue;
    }
    run.progress(`正在同步对话：${title}`);
    const note: BookContext["note"] = async (changed) => {
      noted[key] = { sessions: { ...noted[key]?.sessions, ...changed } };
      books[key] = noted[key];
      await run.parts.store.write({ ...known.state, books: noted });
    };
    try {
      const result = await syncBook(run, known, key, note).catch((failure) => {
        if (!(failure instanceof DamagedSyncContentError) || run.remote.hasLosses) throw failure;
        run.remote.hasLosses = true;
        return syncBook(run, known, key, note);
      });
      const { summary, sessions, uploaded, downloaded, issue } = result;
      books[key] = { sessions };
      if (summary) summaries[key] = summary;
      counts.uploaded += uploaded;
      counts.downloaded += downloaded;
      if (issue) issues.push({ key, title, code: issue });
    } catch (failure) {
      if (run.signal.aborted) throw failure;
      const previous = known.own?.commit.books[key];
      if (previous) summaries[key] = previous;
      if (failure instanceof DamagedSyncContentError) {
        damagedKeys.push(key);
        // Two devices would otherwise wait for each other's texts.
        const own = await syncBook(run, { ...known, others: [] }, key, note).catch(() => null);
        if (own?.summary) summaries[key] = own.summary;
        if (own) books[key] = { sessions: own.sessions };
      }
      issues.push({ key, title, code: "conversationsFailed" });
    }
  }
  return { summaries, books, counts, issues, damagedKeys };
}

async function syncBook(
  run: ConversationRun,
  known: Known,
  key: string,
  note: BookContext["note"],
): Promise<BookResult> {
  const { parts, remote, spaceId, direction, signal } = run;
  const { state, own, others } = known;
  const port = parts.port(key);
  let grant: ConversationGrant | undefined;
  let result: BookResult | undefined;
  try {
    result = await syncConversationBook({
      key,
      spaceId,
      remote,
      port,
      direction,
      signal,
      now: run.runtime.now(),
      // Without it, the whole work is published again.
      own: remote.hasLosses ? null : (own?.commit.books[key] ?? null),
      others: others.flatMap(({ deviceId, hash, commit: { deviceName, books } }) => {
        const summary = books[key];
        return summary && state.merged[deviceId] !== hash ? { deviceName, summary } : [];
      }),
      local: new Map(Object.entries(state.books[key]?.sessions ?? {})),
      async lease() {
        if (parts.busy()) return false;
        grant = await parts.lease.acquire([port.logicalKey]);
        return grant.released.includes(port.logicalKey);
      },
      note,
    });
    return result;
  } finally {
    await grant?.finish(result?.downloaded ? [port.logicalKey] : []);
  }
}

function unreadableIssue(deviceId: string): ConversationSyncIssue {
  return { key: `device:${deviceId}`, title: deviceId, code: "conversationsUnreadable" };
}

async function receiptsFor(
  remote: ConversationRemote,
  devices: readonly LoadedConversationCommit[],
): Promise<Contents["receipts"]> {
  const receipts = new Map<string, string>();
  for (const { deviceId, commit } of devices) {
    receipts.set(deviceId, await remote.hashOf(stableSyncJson(commit.books)));
  }
  return Object.fromEntries(receipts);
}

/** Stand in place of receipts, and ask the devices to upload again what the storage has lost. */
async function damageReports(
  remote: ConversationRemote,
  devices: readonly LoadedConversationCommit[],
  damagedKeys: readonly string[],
): Promise<Contents["receipts"]> {
  const asked = devices.filter(({ commit }) => damagedKeys.some((key) => key in commit.books));
  const reports = asked.map(async ({ deviceId, commit }) => {
    return [deviceId, await damageReport(remote, commit)] as const;
  });
  return Object.fromEntries(await Promise.all(reports));
}

function damageReport(remote: ConversationRemote, { books }: Pick<Contents, "books">) {
  return remote.hashOf(`damaged:${stableSyncJson(books)}`);
}

async function isReportedDamaged(
  { remote, deviceId }: ConversationRun,
  own: ConversationSyncLocalState["published"],
  others: readonly LoadedConversationCommit[],
): Promise<boolean> {
  if (own === null) return false;
  const report = await damageReport(remote, own.commit);
  return others.some(({ commit }) => commit.receipts[deviceId] === report);
}

function differs(
  contents: Contents,
  { books, receipts, deviceName }: ConversationSyncCommit,
): boolean {
  return !syncEqual(contents, { books, receipts, deviceName });
}

async function publish(
  { remote, runtime, spaceId, deviceId }: ConversationRun,
  contents: Contents,
  previous: ConversationSyncCommit | undefined,
): Promise<ConversationSyncLocalState["published"]> {
  const commit: ConversationSyncCommit = {
    schemaVersion: 1,
    kind: "quillmere.conversation-commit",
    spaceId,
    deviceId,
    sequence: (previous?.sequence ?? 0) + 1,
    createdAt: runtime.now(),
    ...contents,
  };
  return { hash: await remote.publish(commit), commit };
}

import type { AgentMessage } from "@/agent/loop/messages";
import { MemoryFileSystem } from "@/agent/standalone/environment/memory-file-system";
import { createMobileAuthContext } from "@/agent/standalone/models/auth";
import { InMemoryCredentialStore } from "@/agent/standalone/models/credential-store";
import { createModels } from "@/agent/standalone/models/registry";
import { getOrThrow } from "@/agent/standalone/results/result";
import type { FauxOptions } from "@/agent/standalone/scripted/core";
import { fauxProvider } from "@/agent/standalone/scripted/provider";
import type { NewEntry, SessionEntry } from "@/agent/standalone/sessions/entries";
import { createMobileJsonlSessionRepo } from "@/agent/standalone/sessions/jsonl-repo";
import { webRandom } from "@/platform/web-random";

export function userMessage(content: string, timestamp = 1): AgentMessage {
  return { role: "user", content, timestamp };
}

/** One branch whose ids are "e0", "e1"…; a message stands for its entry. */
export function branchOf(...items: readonly (AgentMessage | EntryFields)[]): SessionEntry[] {
  return items.map((item, at) => ({
    ...("role" in item ? { type: "message", message: item } : item),
    id: `e${at}`,
    parentId: at === 0 ? null : `e${at - 1}`,
    seq: at + 1,
    timestamp: 100,
  }));
}

type EntryFields<Entry = NewEntry> = Entry extends NewEntry ? Omit<Entry, "id"> : never;

/** The scripted provider behind the real registry. */
export function scriptedModels(options?: FauxOptions) {
  const faux = fauxProvider(options);
  const credentials = new InMemoryCredentialStore();
  const models = createModels({ credentials, authContext: createMobileAuthContext() });
  models.setProvider(faux.provider);
  return { faux, models, model: faux.getModel() };
}

/** An empty session in a file. `restart` gives a repository as a new process would have it. */
export async function sessionOnFile() {
  const store = new Map();
  const fs = new MemoryFileSystem({ cwd: "/", store });
  const repo = createMobileJsonlSessionRepo(fs, "/sessions", webRandom);
  const session = await repo.create({ id: "one", cwd: "/home/ann/novel" });
  const ref = await session.getMetadata();
  const restart = () =>
    createMobileJsonlSessionRepo(new MemoryFileSystem({ cwd: "/", store }), "/sessions", webRandom);
  const fileText = async () => getOrThrow(await fs.readTextFile(ref.path));
  return { fs, repo, session, ref, restart, fileText };
}

// A stand-in for the official service. Each area brings its routes in a file of its own.
import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { ValiError } from "valibot";
import { serviceSettings } from "../service-settings";
import { listenWithTls } from "../tls";
import { type AccountData, Accounts } from "./accounts";
import { Faults } from "./faults";
import { Feedback, type StoredFeedback } from "./feedback";
import { PublicData } from "./public-data";
import type { Publication } from "./publications";
import { type Answer, type Call, Refusal, type Route } from "./routes";
import { Site } from "./site";
import { type SkillContent, Skills } from "./skills";
import { type TeamContent, Teams } from "./teams";

export interface OfficialServiceOptions {
  readonly port?: number;
  /** Publishes without waiting for `approveAll`. */
  readonly autoApprove?: boolean;
  /** Keeps the community's data between starts. Without it, the data ends with the server. */
  readonly dataFile?: string;
  /** In place of the mail. */
  onEmailCode?(email: string, code: string): void;
}

export type OfficialService = Awaited<ReturnType<typeof startOfficialService>>;

interface CommunityData extends AccountData {
  readonly skills: Publication<SkillContent>[];
  readonly teams: Publication<TeamContent>[];
  readonly feedback: StoredFeedback[];
}

export async function startOfficialService(options: OfficialServiceOptions = {}) {
  const { port, autoApprove = false, dataFile, onEmailCode } = options;
  // The areas for skills, teams and feedback work directly on these arrays. That is why `saveData`
  // can write the current state from `data` alone; an area that replaced its array would no longer
  // be saved.
  const data = loadData(dataFile);
  // New at each start, so settings from an earlier run do not open the public data files.
  const publicDataToken = randomBytes(18).toString("hex");
  const accounts = new Accounts(data, onEmailCode);
  const areas = {
    accounts,
    publicData: new PublicData(publicDataToken),
    site: new Site(),
    skills: new Skills(data.skills, { accounts, autoApprove }),
    teams: new Teams(data.teams, { accounts, autoApprove }),
    feedback: new Feedback(data.feedback, accounts),
  };
  // `carryOut` takes the first match, so the order of the areas decides between overlapping
  // patterns.
  const routes = Object.values(areas).flatMap((area) => area.routes());
  const faults = new Faults();
  const requests: Call[] = [];

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const call = await callOf(request);
    // Recorded before any fault applies, so dropped and refused requests are listed too.
    requests.push(call);
    const answer = await faults.apply(call, () => carryOut(routes, call));
    // Saved before the answer goes out, so a client that has its answer can rely on the file. A
    // held request is saved only after its release, and what a test seeds waits for the next
    // request that is not a GET.
    if (dataFile && call.method !== "GET") saveData(dataFile, data);
    if (typeof answer === "function") return void (await answer(response));
    response.writeHead(answer.status, { "content-type": "application/json; charset=utf-8" });
    // For a 204 there is no `json`; `JSON.stringify` then gives undefined and the body stays
    // empty.
    response.end(JSON.stringify(answer.json));
  }

  const server = await listenWithTls((request, response) => {
    // Reached when reading or writing fails, for example on a body that is not valid JSON: the
    // connection breaks without an answer.
    serve(request, response).catch((failure) => response.destroy(failure));
  }, port);
  /** For the app's configuration, or for its preview host. */
  const settings = serviceSettings(server.origin, publicDataToken);
  return { ...server, ...areas, settings, faults, requests };
}

async function callOf(request: IncomingMessage): Promise<Call> {
  const { method = "GET", url = "/", headers } = request;
  const { pathname: path, searchParams: query } = new URL(url, "https://127.0.0.1");
  const chunks: Buffer[] = await request.toArray();
  // Joined before decoding, because a multi-byte character may be split between two chunks.
  const text = Buffer.concat(chunks).toString();
  const token = /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1];
  return { method, path, query, headers, token, body: text ? JSON.parse(text) : undefined };
}

async function carryOut(routes: readonly Route[], call: Call): Promise<Answer> {
  try {
    for (const { method, pattern, answer } of routes) {
      const match = method === call.method && pattern.exec(call.path);
      // The `await` keeps a rejected promise inside this `try`. Groups are decoded after matching,
      // so an encoded slash in an id does not split the path.
      if (match) return await answer(call, ...match.slice(1).map(decodeURIComponent));
    }
    throw new Refusal(404);
  } catch (failure) {
    if (failure instanceof Refusal) return failure.answer;
    if (failure instanceof ValiError) return new Refusal(400).answer;
    console.error(failure);
    return new Refusal(500).answer;
  }
}

function loadData(file: string | undefined): CommunityData {
  if (file && existsSync(file)) return JSON.parse(readFileSync(file, "utf8"));
  return { accounts: [], sessions: [], skills: [], teams: [], feedback: [] };
}

function saveData(file: string, data: CommunityData): void {
  // Written beside the file and then renamed, so an interrupted write leaves the previous data
  // whole.
  writeFileSync(`${file}.tmp`, JSON.stringify(data));
  renameSync(`${file}.tmp`, file);
}

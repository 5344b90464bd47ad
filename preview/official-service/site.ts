/*
 * Keeps a quota for each issued key and answers for models, balances, merges and completions on
 * the strength of it. Nearly every route starts with `quotaOf`, which refuses an unknown key with
 * 401. Amounts enter in yuan, are counted in whole fen, and leave through `shown` and `yuan` as
 * strings.
 */
import * as v from "valibot";
import { type Model, streamCompletion } from "./completions";
import { type Call, Refusal, type Route, route } from "./routes";

/** In fen, a hundredth of a yuan. An unlimited key has an infinite total. */
interface Quota {
  total: number;
  used: number;
}

const FEN_PER_REQUEST = 1;
const mergeBody = v.object({ source_key: v.string() });

/** The official site, which sells keys with a quota for its models. */
export class Site {
  models: readonly Model[] = [];
  /** The entries of the list in Google's form. They are listed only, and answer nothing. */
  googleModels: readonly object[] = [];
  private readonly quotas = new Map<string, Quota>();

  /** The amounts are in yuan; `Infinity` makes an unlimited key. */
  issueKey(key: string, total: number, used = 0): string {
    // Rounding repairs floating point: 0.29 * 100 is 28.999999999999996 and becomes 29. `Infinity`
    // passes through unchanged.
    this.quotas.set(key, { total: Math.round(total * 100), used: Math.round(used * 100) });
    return key;
  }

  routes(): Route[] {
    const ok = (json: object) => ({ status: 200, json });
    return [
      route("GET", "/shop", () => ok({ message: "这是本机的替身服务，不出售任何东西。" })),
      route("GET", "/v1/models", ({ token }) => {
        // Called only for its refusal; an exhausted key can still list the models.
        this.quotaOf(token);
        return ok({ data: this.models.map(({ id, label, listed }) => ({ id, label, ...listed })) });
      }),
      route("GET", "/v1beta/models", ({ headers }) => {
        this.quotaOf(String(headers["x-goog-api-key"]));
        return ok({ models: this.googleModels });
      }),
      route("GET", "/v1/key/quota", ({ token }) => ok(shown(this.quotaOf(token)))),
      route("POST", "/v1/key/quota/merge", (call) => ok(this.merge(call))),
      route("POST", "/v1/chat/completions", (call) => {
        const quota = this.quotaOf(call.token);
        if (quota.used >= quota.total) throw new Refusal(402, "insufficient_quota");
        const answer = streamCompletion(this.models, call);
        // Charged after the call, so an exception from `streamCompletion` costs nothing. With a
        // total of 1, the first request passes and the second gets 402.
        quota.used += FEN_PER_REQUEST;
        return answer;
      }),
    ];
  }

  private quotaOf(key = ""): Quota {
    const quota = this.quotas.get(key);
    if (!quota) throw new Refusal(401, "invalid_api_key");
    return quota;
  }

  private merge({ token, body }: Call) {
    const target = this.quotaOf(token);
    const sourceKey = v.parse(mergeBody, body).source_key;
    const source = this.quotas.get(sourceKey);
    if (!source) throw new Refusal(400, "invalid_source_key");
    // Without this check the key would be credited with its own rest and then deleted.
    if (source === target) throw new Refusal(400, "same_api_key");
    if (!Number.isFinite(source.total + target.total)) throw new Refusal(409, "unlimited_key");
    // Only the unused part moves. A source with 500 and 120 used adds 380 to a target with 300 and
    // 50 used: its total becomes 680 and 630 remain.
    const moved = source.total - source.used;
    if (moved <= 0) throw new Refusal(409, "source_quota_empty");
    target.total += moved;
    this.quotas.delete(sourceKey);
    return {
      object: "api_key_quota_merge",
      currency: "CNY",
      transferred: yuan(moved),
      source_revoked: true,
      quota: shown(target),
    };
  }
}

function shown({ total, used }: Quota) {
  return {
    object: "api_key_quota",
    currency: "CNY",
    queried_at: new Date().toISOString(),
    status: used < total ? "active" : "exhausted",
    unlimited: !Number.isFinite(total),
    total: yuan(total),
    used: yuan(used),
    remaining: yuan(total - used),
  };
}

/**
 * 380 fen become "3.80". An infinite amount becomes null, as for the total and the rest of an
 * unlimited key.
 */
function yuan(fen: number): string | null {
  return Number.isFinite(fen) ? (fen / 100).toFixed(2) : null;
}

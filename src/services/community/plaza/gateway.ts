/*
 * Offers published agent teams over HTTP, from listing and reading to publishing, switching,
 * deleting, liking and counting downloads. Methods check their input, build a path with
 * `teamPath`, send it through the shared requester and normalise the answer with the helpers from
 * `./wire`. This happens in callbacks given to `asRead` or `asWrite`, both made from
 * `teamMarketplaceError`, so failures can be put in the plaza's words. The class keeps no state
 * besides the requester.
 */
import type { MarketplaceLikeResult } from "@/domain/community/fields";
import {
  type AgentTeamMarketplaceDetail,
  type AgentTeamMarketplaceLikeInput,
  AgentTeamMarketplaceLikeInputSchema,
  type AgentTeamMarketplaceListFilter,
  AgentTeamMarketplaceListFilterSchema,
  type AgentTeamMarketplacePage,
  type AgentTeamMarketplaceSetEnabledInput,
  AgentTeamMarketplaceSetEnabledInputSchema,
  type AgentTeamMarketplaceSummary,
  type AgentTeamMarketplaceTarget,
  AgentTeamMarketplaceTargetSchema,
  type AgentTeamUpload,
} from "@/domain/community/plaza/records";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { withErrors } from "@/services/community/errors";
import type { MarketplaceRequester } from "@/services/community/requester";
import { normalizeLike } from "@/services/community/wire";
import { teamMarketplaceError } from "./errors";
import {
  normalizeTeamDetail,
  normalizeTeamPage,
  normalizeTeamSummary,
  teamFilterQuery,
  teamPath,
  uploadBody,
} from "./wire";

const { asRead, asWrite } = withErrors(teamMarketplaceError);

export class HttpAgentTeamMarketplaceGateway {
  constructor(private readonly requester: MarketplaceRequester) {}

  list(
    filter: AgentTeamMarketplaceListFilter,
    mine = false,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplacePage> {
    return asRead(async () => {
      // Parsing comes first, so an invalid filter is refused before any request.
      const query = teamFilterQuery(parse(AgentTeamMarketplaceListFilterSchema, filter));
      const path = (mine ? "/me" : "") + teamPath() + query;
      // The public list is requested with authentication too, not just the user's own.
      return normalizeTeamPage(await this.requester.send("GET", path, asAccount(signal)));
    });
  }

  detail(
    target: AgentTeamMarketplaceTarget,
    mine = false,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceDetail> {
    return asRead(async () => {
      // The parsed id is kept for both the path and the comparison below. Comparing with the raw
      // target could reject a correct answer if the schema had adjusted the id.
      const id = idOf(target);
      const path = (mine ? "/me" : "") + teamPath(id);
      const detail = normalizeTeamDetail(await this.requester.send("GET", path, asAccount(signal)));
      // An answer about another team is refused instead of being shown under the requested id.
      if (detail.id !== id) throw new QuillmereError("protocol", "团队广场返回了不匹配的团队。");
      return detail;
    });
  }

  publish(upload: AgentTeamUpload, signal?: AbortSignal): Promise<AgentTeamMarketplaceDetail> {
    return asWrite(async () => {
      // The body is built inside the callback, so a failure in `uploadBody` rejects the promise
      // and nothing is sent.
      const options = asAccount(signal, uploadBody(upload));
      return normalizeTeamDetail(await this.requester.send("POST", teamPath(), options));
    });
  }

  update(
    id: string,
    upload: AgentTeamUpload,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceDetail> {
    return asWrite(async () => {
      const options = asAccount(signal, uploadBody(upload));
      // `update` takes a bare id, which is wrapped so that `idOf` can check it like any other
      // target. Arguments are evaluated before the call, so a bad id stops the request.
      return normalizeTeamDetail(await this.requester.send("PUT", teamPath(idOf({ id })), options));
    });
  }

  setEnabled(
    input: AgentTeamMarketplaceSetEnabledInput,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceSummary> {
    return asWrite(async () => {
      // The id goes into the path and `enabled` into the body, both taken from the parsed input.
      const { id, enabled } = parse(AgentTeamMarketplaceSetEnabledInputSchema, input);
      const options = asAccount(signal, { enabled });
      // The answer to this call is read as a summary, whereas `publish` and `update` read a full
      // detail.
      return normalizeTeamSummary(
        await this.requester.send("PUT", teamPath(id, "enabled"), options),
      );
    });
  }

  delete(target: AgentTeamMarketplaceTarget, signal?: AbortSignal): Promise<void> {
    return asWrite(async () => {
      await this.requester.send("DELETE", teamPath(idOf(target)), asAccount(signal));
    });
  }

  like(input: AgentTeamMarketplaceLikeInput, signal?: AbortSignal): Promise<MarketplaceLikeResult> {
    return asRead(async () => {
      const { id, liked } = parse(AgentTeamMarketplaceLikeInputSchema, input);
      // The method names the wanted state rather than toggling it: `liked` true sends POST, false
      // sends DELETE, to the same path.
      const method = liked ? "POST" : "DELETE";
      return normalizeLike(
        await this.requester.send(method, teamPath(id, "like"), asAccount(signal)),
      );
    });
  }

  countDownload(target: AgentTeamMarketplaceTarget, signal?: AbortSignal): Promise<void> {
    return asRead(async () => {
      // Doesn't use `asAccount`, so this request isn't marked as authenticated.
      await this.requester.send("POST", teamPath(idOf(target), "download"), { signal });
    });
  }
}

/**
 * Options for requests made as the signed-in user. Without a body the key is still there, holding
 * undefined.
 */
function asAccount(signal: AbortSignal | undefined, body?: unknown) {
  return { authenticated: true, signal, body };
}

/**
 * Throws on an invalid target, so calls that use it while building their path fail before sending.
 */
function idOf(target: AgentTeamMarketplaceTarget): string {
  return parse(AgentTeamMarketplaceTargetSchema, target).id;
}

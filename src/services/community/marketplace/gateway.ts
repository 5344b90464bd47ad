/*
 * Talks to the marketplace over HTTP: it lists, reads, publishes, switches, deletes and likes
 * content, and counts downloads. Methods build a path with the helpers from `./wire`, call the
 * inherited `send` and normalise the answer into domain types. That work runs in callbacks given
 * to `asRead` or `asWrite`, both made from `marketplaceError`. Because the callbacks are async, a
 * failed `parse` inside them rejects the promise instead of throwing at the caller.
 */
import type { MarketplaceLikeResult } from "@/domain/community/fields";
import {
  type MarketplaceContentDetail,
  type MarketplaceContentPage,
  type MarketplaceContentRef,
  type MarketplaceContentSummary,
  type MarketplaceLikeInput,
  MarketplaceLikeInputSchema,
  type MarketplaceListFilter,
  MarketplaceListFilterSchema,
  type MarketplaceSetEnabledInput,
  MarketplaceSetEnabledInputSchema,
} from "@/domain/community/marketplace/content";
import {
  type MarketplacePublishInput,
  type MarketplaceUpdateInput,
  MarketplaceUpdateInputSchema,
  validatePublishDraft,
} from "@/domain/community/marketplace/publish-draft";
import { QuillmereError } from "@/domain/core/app-error";
import { parse, safeParse } from "@/domain/core/schema";
import type { Platform } from "@/platform/platform";
import { AccountGateway } from "@/services/community/account-gateway";
import { MobileMarketplaceCredentials } from "@/services/community/credentials";
import { marketplaceError, withErrors } from "@/services/community/errors";
import { marketplaceBaseUrl } from "@/services/community/requester";
import { normalizeLike } from "@/services/community/wire";
import {
  listPath,
  normalizeContentPage,
  normalizeDetail,
  normalizeSummary,
  publishPath,
  refPath,
  requestBody,
} from "./wire";

const { asRead, asWrite } = withErrors(marketplaceError);

export function createMarketplaceGateway(
  platform: Pick<Platform, "configuration" | "secrets" | "fetch" | "clock">,
): HttpMarketplaceGateway {
  const base = marketplaceBaseUrl(platform.configuration.publicModelService.baseUrl);
  // `base &&` hands a missing base on as it is, so that "/market/v1" is never joined to nothing.
  // The clock is wrapped in a function, so `now` is called on its own object and read afresh each
  // time.
  return new HttpMarketplaceGateway(
    base && `${base}/market/v1`,
    new MobileMarketplaceCredentials(platform.secrets),
    platform.fetch,
    () => platform.clock.now(),
  );
}

/** The account, and the published skills, libraries and groups. */
export class HttpMarketplaceGateway extends AccountGateway {
  list(
    filter: MarketplaceListFilter,
    mine = false,
    signal?: AbortSignal,
  ): Promise<MarketplaceContentPage> {
    return asRead(async () => {
      // The filter is parsed before the path is built, so an invalid one sends no request. With
      // `mine` the path starts with "/me/skill-content".
      const path = (mine ? "/me" : "") + listPath(parse(MarketplaceListFilterSchema, filter));
      return normalizeContentPage(await this.send("GET", path, { authenticated: true, signal }));
    });
  }

  detail(
    ref: MarketplaceContentRef,
    mine = false,
    signal?: AbortSignal,
  ): Promise<MarketplaceContentDetail> {
    return asRead(async () => {
      const path = (mine ? "/me" : "") + refPath(ref);
      // Unlike `list`, which always asks for authentication, this asks for it only when reading
      // the user's own content.
      const answer = await this.send("GET", path, { authenticated: mine, signal });
      const detail = normalizeDetail(ref.contentType, answer);
      // Guards against an answer about another item. The caller's id may have spaces around it, so
      // it is trimmed before comparing.
      if (detail.id !== ref.id.trim()) {
        throw new QuillmereError("protocol", "技能广场返回了不匹配的内容。");
      }
      return detail;
    });
  }

  publish(draft: MarketplacePublishInput, signal?: AbortSignal): Promise<MarketplaceContentDetail> {
    // No id means new content, which `save` sends with POST.
    return this.save(draft, undefined, signal);
  }

  async update(
    input: MarketplaceUpdateInput,
    signal?: AbortSignal,
  ): Promise<MarketplaceContentDetail> {
    // This check runs before `save`, outside `asWrite`, so its error reaches the caller exactly as
    // thrown here.
    const update = safeParse(MarketplaceUpdateInputSchema, input);
    if (!update.success) throw new QuillmereError("configuration", "提交内容未通过校验。");
    return this.save(update.output.content, update.output.id, signal);
  }

  setEnabled(
    input: MarketplaceSetEnabledInput,
    signal?: AbortSignal,
  ): Promise<MarketplaceContentSummary> {
    return asWrite(async () => {
      // Splitting off `enabled` leaves just the content type and id for `refPath`; the flag
      // travels in the body.
      const { enabled, ...ref } = parse(MarketplaceSetEnabledInputSchema, input);
      const options = { body: { enabled }, authenticated: true, signal };
      return normalizeSummary(await this.send("PUT", `${refPath(ref)}/enabled`, options));
    });
  }

  delete(ref: MarketplaceContentRef, signal?: AbortSignal): Promise<void> {
    return asWrite(async () => {
      await this.send("DELETE", refPath(ref), { authenticated: true, signal });
    });
  }

  /** It names the wanted state, so a like whose answer was lost can simply be repeated. */
  like(input: MarketplaceLikeInput, signal?: AbortSignal): Promise<MarketplaceLikeResult> {
    return asRead(async () => {
      const { liked, ...ref } = parse(MarketplaceLikeInputSchema, input);
      const options = { authenticated: true, signal };
      const path = `${refPath(ref)}/like`;
      // Both directions use the same path: POST sets the like and DELETE removes it.
      return normalizeLike(await this.send(liked ? "POST" : "DELETE", path, options));
    });
  }

  countDownload(ref: MarketplaceContentRef, signal?: AbortSignal): Promise<void> {
    return asRead(async () => {
      // Sent without the `authenticated` option, unlike likes and deletions.
      await this.send("POST", `${refPath(ref)}/download`, { signal });
    });
  }

  /**
   * Shared by `publish` and `update`. Without an id it POSTs to the collection, such as
   * "/skill-libraries"; with the id "7" it PUTs to "/skill-libraries/7". The draft is validated
   * while the options are built, so an invalid draft is never sent. The answer is read as the
   * draft's own content type.
   */
  private save(draft: MarketplacePublishInput, id: string | undefined, signal?: AbortSignal) {
    return asWrite(async () => {
      const options = {
        body: requestBody(validatePublishDraft(draft)),
        authenticated: true,
        signal,
      };
      const path = publishPath(draft.contentType, id);
      const answer = await this.send(id === undefined ? "POST" : "PUT", path, options);
      return normalizeDetail(draft.contentType, answer);
    });
  }
}

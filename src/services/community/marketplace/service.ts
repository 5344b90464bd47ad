/*
 * Joins the remote marketplace to the local skill libraries for previewing, installing and
 * publishing. `preview` and `install` each fetch the content anew through `prepare`, and a
 * fingerprint ties them together: `install` goes on only if the package it fetched hashes to the
 * value the preview returned. A caller must therefore preview first and pass that fingerprint back
 * unchanged. Groups are fetched member by member, under limits on text and number of skills.
 */
import {
  contentRef,
  MARKETPLACE_LIBRARY_MAX_SKILLS,
  type MarketplaceContentDetail,
  type MarketplaceContentRef,
  type MarketplaceGroupDetail,
  type MarketplaceSkillDetail,
} from "@/domain/community/marketplace/content";
import {
  installedVersion,
  installPackage,
  type MarketplaceInstallInput,
  MarketplaceInstallInputSchema,
  type MarketplaceInstallPackage,
  type MarketplaceInstallPreview,
  type MarketplaceInstallRequest,
  type MarketplaceInstallResult,
} from "@/domain/community/marketplace/install";
import type {
  MarketplacePublishInput,
  MarketplacePublishSource,
} from "@/domain/community/marketplace/publish-draft";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { toHex, utf8Encode } from "@/domain/core/sha256";
import type { Digests } from "@/platform/platform";
import { oversizedAnswerError } from "@/services/community/errors";
import { MARKETPLACE_RESPONSE_LIMIT } from "@/services/community/requester";
import type { FileMarketplaceRepository } from "@/storage/libraries/installs/repository";
import type { HttpMarketplaceGateway } from "./gateway";
import { readMarketplacePublishSource } from "./publish-source";

const ORDER_NOTICE = "技能组按分类归并为本地技能库；同类顺序保留，跨分类的交错顺序不保留。";

// A group's 200 members could fill a phone's memory. These allow twice the texts, and all the skills,
// of the four largest libraries that can be published.
const GROUP_MAX_CHARACTERS = 8 * MARKETPLACE_RESPONSE_LIMIT;
const GROUP_MAX_SKILLS = 4 * MARKETPLACE_LIBRARY_MAX_SKILLS;

/** What needs both the marketplace and the local skill libraries. */
export class MarketplaceService {
  constructor(
    readonly remote: HttpMarketplaceGateway,
    private readonly repository: FileMarketplaceRepository,
    private readonly digests: Digests,
  ) {}

  async preview(
    ref: MarketplaceContentRef,
    signal?: AbortSignal,
  ): Promise<MarketplaceInstallPreview> {
    const prepared = await this.prepare(ref, signal);
    const { source, title, buckets, createGroup } = prepared;
    // The order notice is added only for a group that falls into two or more buckets, as one
    // bucket has no order across kinds to lose. Otherwise `false` is spread, which adds no key.
    return {
      ref,
      title,
      version: source.version,
      buckets,
      alreadyInstalled: installedVersion(await this.repository.snapshot(), source) !== null,
      fingerprint: await packageFingerprint(prepared, this.digests),
      ...(createGroup && buckets.length > 1 && { orderNotice: ORDER_NOTICE }),
    };
  }

  async install(
    { fingerprint, expectedRevision, ...choices }: MarketplaceInstallRequest,
    signal?: AbortSignal,
  ): Promise<MarketplaceInstallResult> {
    // The fingerprint and revision stay out of the parsed choices: the first is compared below,
    // the second goes to the repository.
    const input = parse(MarketplaceInstallInputSchema, choices);
    const prepared = await this.prepare(input.ref, signal);
    // Must come before `withChoices`. The preview hashed the package without the user's choices,
    // so hashing it with them would give a mismatch for unchanged content.
    if ((await packageFingerprint(prepared, this.digests)) !== fingerprint) {
      throw new QuillmereError("configuration", "远程内容已变化，请重新预览后安装。");
    }
    const chosen = withChoices(prepared, input);
    // The last moment to cancel: `install` on the repository isn't given the signal, so a later
    // abort doesn't stop the local write.
    if (signal?.aborted) throw new QuillmereError("configuration", "安装已取消。");
    const result = await this.repository.install(chosen, expectedRevision);
    // Content that was already installed isn't counted as another download.
    if (result.alreadyInstalled) return { ...result, downloadCounted: false };
    const downloadCounted = await this.remote.countDownload(input.ref, signal).then(
      () => true,
      () => false, // the install stands all the same
    );
    return { ...result, downloadCounted };
  }

  source(selection: MarketplacePublishSource): Promise<MarketplacePublishInput> {
    return readMarketplacePublishSource(this.repository, selection);
  }

  private async prepare(ref: MarketplaceContentRef, signal?: AbortSignal) {
    const detail = await this.remote.detail(ref, false, signal);
    const isGroup = detail.contentType === "group";
    return installPackage(
      detail,
      isGroup ? await this.groupSkills(detail, signal) : skillsOf(detail),
    );
  }

  /**
   * Members in a group carry no texts, so the details of each are fetched here. They are fetched
   * one at a time, which lets the limits stop the loop before the next member is loaded; at most
   * one member's skills go beyond them.
   */
  private async groupSkills({ items }: MarketplaceGroupDetail, signal?: AbortSignal) {
    const skills: MarketplaceSkillDetail[] = [];
    let characters = 0;
    for (const member of items) {
      if (signal?.aborted) throw new QuillmereError("configuration", "操作已取消。");
      if (member.contentType === "group")
        throw new QuillmereError("protocol", "技能组成员类型无效。");
      for (const skill of skillsOf(await this.remote.detail(contentRef(member), false, signal))) {
        skills.push({ ...skill, overview: "", coverUrl: "", metadata: {} }); // unused, and unbounded
        // `length` counts UTF-16 units, not bytes, and only the skill texts are counted.
        characters += skill.content.length;
      }
      if (characters > GROUP_MAX_CHARACTERS || skills.length > GROUP_MAX_SKILLS) {
        throw oversizedAnswerError();
      }
    }
    return skills;
  }
}

/**
 * Gives `prepare` and `groupSkills` the same flat list for both kinds of content: a single skill
 * becomes a list of one.
 */
function skillsOf(detail: MarketplaceContentDetail): readonly MarketplaceSkillDetail[] {
  if (detail.contentType === "group")
    throw new QuillmereError("protocol", "技能组不能包含嵌套技能组。");
  return detail.contentType === "skill" ? [detail] : detail.skills;
}

/**
 * The hash covers the JSON text, so it depends on key order as well as on values. The same content
 * matches only because both callers get their package from `prepare`.
 */
async function packageFingerprint(prepared: MarketplaceInstallPackage, digests: Digests) {
  return toHex(await digests.sha256(utf8Encode(JSON.stringify(prepared))));
}

function withChoices(
  prepared: MarketplaceInstallPackage,
  { targetLibraryId, libraryTypesByKind }: MarketplaceInstallInput,
): MarketplaceInstallPackage {
  const buckets = prepared.buckets.map((bucket) => {
    // A kind the user made no choice for keeps the type from the preview.
    const libraryType = libraryTypesByKind?.[bucket.kind] ?? bucket.libraryType;
    // The type has to be one the bucket offers, unless a target library is named; then this check
    // is skipped.
    if (!targetLibraryId && !bucket.availableLibraryTypes.includes(libraryType)) {
      throw new QuillmereError("configuration", "请选择预览中可用的作品类型。");
    }
    return { ...bucket, libraryType };
  });
  // Returns a copy and leaves `prepared` untouched. `targetLibraryId` becomes a key only when one
  // was chosen.
  return { ...prepared, buckets, ...(targetLibraryId && { targetLibraryId }) };
}

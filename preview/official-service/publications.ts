// What skills and teams have in common: review, listing, likes, the display switch and deletion.
import { randomUUID } from "node:crypto";
import * as v from "valibot";
import type { Accounts, User } from "./accounts";
import { type Call, marketRoute, pageOf, Refusal, type Route } from "./routes";

interface Titled {
  readonly title: string;
  readonly overview: string;
}

export interface Publication<Content extends Titled> {
  readonly id: string;
  readonly ownerId: string;
  content: Content;
  version: number;
  /**
   * Only "published" together with `enabled` makes an entry public. A new version goes back to
   * "pending", which hides the entry until it is approved.
   */
  status: "pending" | "published" | "rejected" | "deleted";
  enabled: boolean;
  downloads: number;
  likedBy: string[];
  readonly times: {
    readonly created_at: string;
    updated_at: string;
    published_at?: string;
    deleted_at?: string;
    purge_at?: string;
  };
}

export interface PublicationOptions {
  readonly accounts: Accounts;
  /** Publishes at once, without a review. */
  readonly autoApprove: boolean;
}

/** The app reads no longer answer, so what would be longer is refused. */
const DETAIL_MAX_BYTES = 2 * 1024 * 1024 - 1024;
const KEPT_AFTER_DELETION_MS = 30 * 24 * 3_600_000;

const enabledBody = v.object({ enabled: v.boolean() });

/**
 * Holds one kind of publication and does the work that its routes share. A subclass supplies
 * `fieldsOf` and `bodyOf`, checks request bodies itself and passes the content to `submit`. Public
 * access goes through `shown`, the owner's through `own` or, before a change, `changeable`.
 */
export abstract class Publications<Content extends Titled> {
  constructor(
    /** Oldest first. */
    readonly all: Publication<Content>[],
    protected readonly options: PublicationOptions,
  ) {}

  /** The summary's fields that only this kind has. A list can be filtered by each. */
  protected abstract fieldsOf(content: Content): Readonly<Record<string, unknown>>;
  /** What a detail has besides. */
  protected abstract bodyOf(publication: Publication<Content>): object;

  /** Passes the review of everything that waits for one. */
  approveAll(): void {
    for (const publication of this.all) {
      if (publication.status === "pending") approve(publication);
    }
  }

  /** Something that is already public. Nothing checks it, so a test can make it hostile. */
  seed(owner: User, content: Content): Publication<Content> {
    // `newPublication` leaves the switch off and `approve` does not touch it, so without this
    // override the entry would be published yet hidden.
    const publication = { ...newPublication(owner, content), enabled: true };
    approve(publication);
    this.all.push(publication);
    return publication;
  }

  /** With an id, as the next version of one of the caller's own. */
  protected submit(call: Call, content: Content, id: string | undefined, enabled: boolean) {
    const user = this.options.accounts.userOf(call);
    const earlier = id === undefined ? undefined : this.changeable(call, id);
    // An update works on a copy that keeps id, likes, downloads and the display switch; the
    // `enabled` argument counts for new entries only. Version 3 becomes 4 and waits for approval
    // again.
    const next: Publication<Content> = earlier
      ? { ...earlier, content, version: earlier.version + 1, status: "pending" }
      : { ...newPublication(user, content), enabled };
    // Counts UTF-8 bytes, not characters: a detail of exactly 2,096,128 bytes still passes. The
    // stored entry is untouched so far, so a refused update leaves the earlier version in place.
    if (Buffer.byteLength(JSON.stringify(this.detail(next))) > DETAIL_MAX_BYTES) {
      throw new Refusal(413);
    }
    // The copy is shallow, so in an update `next.times` is the stored object itself. Set before
    // the size check, the time would mark a refused update as made.
    next.times.updated_at = new Date().toISOString();
    if (this.options.autoApprove) approve(next);
    // Writes into the stored object instead of replacing it, so its place in `all` and references
    // held elsewhere, such as one from `seed`, stay valid.
    if (earlier) Object.assign(earlier, next);
    else this.all.push(next);
    return this.detail(next, user);
  }

  /** `item` is the pattern of one publication's path, with its id as the one group. */
  protected sharedRoutes(list: string, item: string): Route[] {
    const { accounts } = this.options;
    return [
      marketRoute("GET", list, (call) => this.list(call, isPublic)),
      marketRoute("GET", `/me${list}`, (call) =>
        this.list(call, ({ ownerId }) => ownerId === accounts.userOf(call).id),
      ),
      marketRoute("GET", `/me${item}`, (call, id) =>
        this.detail(this.own(call, id), accounts.userOf(call)),
      ),
      marketRoute("PUT", `${item}/enabled`, (call, id) => {
        const publication = this.changeable(call, id);
        publication.enabled = v.parse(enabledBody, call.body).enabled;
        return this.summary(publication, accounts.userOf(call));
      }),
      marketRoute("DELETE", item, (call, id) => {
        // The entry stays in `all`: its owner can still read it under `/me`, but `changeable`
        // refuses a second deletion and later changes with 409.
        const publication = this.changeable(call, id);
        publication.status = "deleted";
        publication.enabled = false;
        publication.times.deleted_at = new Date().toISOString();
        publication.times.purge_at = new Date(Date.now() + KEPT_AFTER_DELETION_MS).toISOString();
      }),
      marketRoute("POST", `${item}/like`, (call, id) => this.like(call, id)),
      marketRoute("DELETE", `${item}/like`, (call, id) => this.like(call, id)),
      marketRoute("POST", `${item}/download`, (_, id) => {
        this.shown(id).downloads += 1;
      }),
    ];
  }

  protected find(id: string): Publication<Content> {
    const publication = this.all.find((one) => one.id === id);
    if (!publication) throw new Refusal(404);
    return publication;
  }

  /**
   * A hidden entry gets the same 404 as an unknown id, so the answer does not reveal that it
   * exists.
   */
  protected shown(id: string): Publication<Content> {
    const publication = this.find(id);
    if (!isPublic(publication)) throw new Refusal(404);
    return publication;
  }

  protected detail(publication: Publication<Content>, reader?: User) {
    return { ...this.summary(publication, reader), ...this.bodyOf(publication) };
  }

  protected summary(publication: Publication<Content>, reader?: User) {
    const { id, content, version, status, enabled, downloads, likedBy, times } = publication;
    const owner = this.options.accounts.user(publication.ownerId);
    return {
      id,
      title: content.title,
      overview: content.overview,
      version,
      visibility: "public",
      status,
      enabled,
      download_count: downloads,
      like_count: likedBy.length,
      liked_by_me: reader !== undefined && likedBy.includes(reader.id),
      owner_user_id: owner.id,
      owner_username: owner.username,
      owner_name: owner.display_name || owner.username,
      ...times,
      ...this.fieldsOf(content),
    };
  }

  private list(call: Call, isListed: (publication: Publication<Content>) => boolean) {
    const user = this.options.accounts.userOf(call);
    // The paging keys are taken out because whatever remains is used as a filter. Left in,
    // `page=2` would be compared with a field called `page`, and nothing would fit.
    const {
      q = "",
      sort = "",
      page: _page,
      page_size: _size,
      ...filters
    } = Object.fromEntries(call.query);
    // With 3 downloads and 2 likes, "popular" weighs 5. Without a sort everything weighs 0.
    const weightOf = ({ downloads, likedBy }: Publication<Content>) =>
      ({ downloads, likes: likedBy.length, popular: downloads + likedBy.length })[sort] ?? 0;
    const found = this.all.filter(isListed).filter(({ content, status }) => {
      const fields: Record<string, unknown> = { ...this.fieldsOf(content), status };
      const text = `${content.title}\n${content.overview}`.toLowerCase();
      const fits = Object.entries(filters).every(([name, value]) => fields[name] === value);
      return fits && text.includes(q.toLowerCase());
    });
    // The sort is stable, so entries of equal weight stay newest first. The reversal happens in
    // place, but on the new array from `filter`, not on `all`.
    found.reverse().sort((one, other) => weightOf(other) - weightOf(one));
    return pageOf(found, call.query, (publication) => this.summary(publication, user));
  }

  private like(call: Call, id: string) {
    const user = this.options.accounts.userOf(call);
    const publication = this.shown(id);
    const liked = call.method === "POST";
    // Taking the user out first makes both directions repeatable: a second like still counts once,
    // and removing a like that was never given changes nothing.
    const others = publication.likedBy.filter((other) => other !== user.id);
    publication.likedBy = liked ? [...others, user.id] : others;
    return { liked, like_count: publication.likedBy.length };
  }

  /**
   * An unknown id gives 404 before ownership is looked at; someone else's entry gives 403, even
   * when it is public.
   */
  private own(call: Call, id: string): Publication<Content> {
    const user = this.options.accounts.userOf(call);
    const publication = this.find(id);
    if (publication.ownerId !== user.id) throw new Refusal(403);
    return publication;
  }

  private changeable(call: Call, id: string): Publication<Content> {
    const publication = this.own(call, id);
    if (publication.status === "deleted") throw new Refusal(409);
    return publication;
  }
}

function newPublication<Content extends Titled>(
  owner: User,
  content: Content,
): Publication<Content> {
  const now = new Date().toISOString();
  return {
    id: randomUUID(),
    ownerId: owner.id,
    content,
    version: 1,
    status: "pending",
    enabled: false,
    downloads: 0,
    likedBy: [],
    times: { created_at: now, updated_at: now },
  };
}

function approve(publication: Publication<Titled>): void {
  publication.status = "published";
  publication.times.published_at = new Date().toISOString();
}

function isPublic({ status, enabled }: Publication<Titled>): boolean {
  return status === "published" && enabled;
}

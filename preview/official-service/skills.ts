/*
 * Handles skills, libraries and groups as one kind of publication, told apart by `type`. Each has
 * its own path for submitting, where the body is checked and tagged before `submit` stores it;
 * reading, liking and deleting share the routes of the base class. A group holds only the ids of
 * its members, which are looked up again whenever its detail is built.
 */
import * as v from "valibot";
import { type Publication, Publications } from "./publications";
import { type Call, marketRoute, type Route } from "./routes";

const text = v.pipe(v.string(), v.nonEmpty());
const titled = { title: text, overview: v.string() };
const classified = { ...titled, kind: text, library_type: text };

const skillBody = v.object({ ...classified, stage_id: text, content: text });
const libraryBody = v.object({
  ...classified,
  entries: v.pipe(v.array(v.object({ stage_id: text, title: text, body: text })), v.nonEmpty()),
});
/**
 * The first form that fits wins, and `v.object` drops unknown keys. A body with valid `libraries`
 * and `items` therefore comes out without `items`, which `groupOf` relies on.
 */
const groupBody = v.union([
  v.object({ ...titled, libraries: v.array(libraryBody) }),
  v.object({ ...titled, items: v.array(v.object({ item_type: text, item_id: text })) }),
]);

export type SkillContent =
  | ({ readonly type: "skill" } & v.InferOutput<typeof skillBody>)
  | ({ readonly type: "library" } & v.InferOutput<typeof libraryBody>)
  | { readonly type: "group"; title: string; overview: string; memberIds: string[] };

/**
 * The type is matched but not captured, so the id stays the only group, as `sharedRoutes`
 * requires.
 */
const ITEM = "/skill-content/(?:skill|library|group)/([^/]+)";

/** The skill marketplace. */
export class Skills extends Publications<SkillContent> {
  routes(): Route[] {
    return [
      ...this.sharedRoutes("/skill-content", ITEM),
      marketRoute("GET", ITEM, (_, id) => this.detail(this.shown(id))),
      ...this.submitRoutes("/skills", ({ body }) => ({
        type: "skill",
        ...v.parse(skillBody, body),
      })),
      ...this.submitRoutes("/skill-libraries", ({ body }) => ({
        type: "library",
        ...v.parse(libraryBody, body),
      })),
      ...this.submitRoutes("/skill-groups", (call) => this.groupOf(call)),
    ];
  }

  protected fieldsOf(content: SkillContent) {
    if (content.type === "group")
      return { content_type: "group", item_count: content.memberIds.length };
    const shared = {
      content_type: content.type,
      kind: content.kind,
      library_type: content.library_type,
    };
    return content.type === "skill"
      ? { ...shared, stage_id: content.stage_id, item_count: 1 }
      : { ...shared, item_count: content.entries.length };
  }

  protected bodyOf({ id, content, version, status, times }: Publication<SkillContent>) {
    if (content.type === "skill") return { content: content.content };
    if (content.type === "group") {
      // Uses `find` instead of `shown`, so pending, disabled and deleted members stay in the list,
      // with their status.
      return { items: content.memberIds.map((memberId) => this.summary(this.find(memberId))) };
    }
    const { kind, library_type } = content;
    const shared = {
      kind,
      library_type,
      version,
      status,
      visibility: "public",
      download_count: 0,
      ...times,
    };
    // The entries are not publications themselves. Their ids come from the position: library "abc"
    // with two entries gives "abc-1" and "abc-2".
    const skills = content.entries.map(({ title, stage_id, body }, at) => ({
      ...shared,
      id: `${id}-${at + 1}`,
      title,
      stage_id,
      content: body,
    }));
    return { skills };
  }

  /**
   * `contentOf` runs before `submit`, so an invalid body is refused before the id and its owner
   * are checked.
   */
  private submitRoutes(path: string, contentOf: (call: Call) => SkillContent): Route[] {
    return [
      marketRoute("POST", path, (call) => this.submit(call, contentOf(call), undefined, true)),
      marketRoute("PUT", `${path}/([^/]+)`, (call, id) =>
        this.submit(call, contentOf(call), id, true),
      ),
    ];
  }

  /** Libraries that come with a group become publications of their own. */
  private groupOf(call: Call): SkillContent {
    const group = v.parse(groupBody, call.body);
    // An unknown member id ends in 404. Libraries are submitted as new publications each time,
    // also when the group itself is updated.
    const memberIds =
      "items" in group
        ? group.items.map(({ item_id }) => this.find(item_id).id)
        : group.libraries.map(
            (library) => this.submit(call, { type: "library", ...library }, undefined, true).id,
          );
    return { type: "group", title: group.title, overview: group.overview, memberIds };
  }
}

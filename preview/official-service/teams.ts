/*
 * Takes in teams, checks their outer shape and leaves storage, review and listing to the base
 * class.
 */
import * as v from "valibot";
import { type Publication, Publications } from "./publications";
import { type Call, marketRoute, type Route } from "./routes";

/**
 * The loose objects keep keys that are not named here, so a team is given back with all that was
 * sent.
 */
const teamBody = v.object({
  title: v.pipe(v.string(), v.nonEmpty()),
  overview: v.string(),
  workspace_type: v.picklist(["short", "script", "long"]),
  team: v.looseObject({ teams: v.array(v.looseObject({ subagents: v.array(v.unknown()) })) }),
});
export type TeamContent = v.InferOutput<typeof teamBody>;

const ITEM = "/agent-teams/([^/]+)";

/** The team plaza. A new team is not shown until its owner switches it on. */
export class Teams extends Publications<TeamContent> {
  routes(): Route[] {
    // Serves both routes: the POST path has no group, so `id` is undefined and a new team is made.
    const submit = (call: Call, id?: string) =>
      this.submit(call, v.parse(teamBody, call.body), id, false);
    return [
      ...this.sharedRoutes("/agent-teams", ITEM),
      marketRoute("GET", ITEM, (call, id) => {
        const reader = this.options.accounts.userOf(call);
        return this.detail(this.shown(id), reader);
      }),
      marketRoute("POST", "/agent-teams", submit),
      marketRoute("PUT", ITEM, submit),
    ];
  }

  protected fieldsOf({ workspace_type, team }: TeamContent) {
    // Two teams with 2 and 3 subagents count as 5 members.
    return { workspace_type, member_count: team.teams.flatMap((one) => one.subagents).length };
  }

  protected bodyOf({ content }: Publication<TeamContent>) {
    return { team: content.team };
  }
}

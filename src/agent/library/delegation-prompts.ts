import { LIBRARY_MANAGEMENT_INVOCATION_POLICY } from "@/domain/agent/library-managers";
import type { LibraryAgentProfile } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import type { LibraryAddress } from "@/domain/catalog/library/selection";
import { librarySystemPrompt } from "./prompts";

/** A library that is bound to the work. */
export interface BoundLibrary extends LibraryAddress {
  readonly title: string;
  readonly readOnly: boolean;
}

/** In place of the prompt below, in a work without any library that a manager could change. */
export const NO_WRITABLE_LIBRARY =
  "本作品没有绑定可写入的素材库或技能库；用户要求写入资料库时，请告知用户先绑定目标库。";

/** For the writing agent's system prompt. */
export function delegationParentPrompt(libraries: readonly BoundLibrary[]): string {
  return [
    "【内置资料库管理子智能体】",
    LIBRARY_MANAGEMENT_INVOCATION_POLICY,
    "管理范围是整本作品绑定的资料库；一次调用只管理一个目标库，使用 library_id 指定。编辑已有条目时，使用该条目所属的库。新建条目时，若只有一个可写的候选库，可以直接使用；否则先确定目标库。管理子智能体返回待确认的问题时，先用 ask_user_question 询问用户，再重新委派。",
    "已绑定的候选库（只读库不能写入，未绑定的库不可管理）：",
    ...libraries.map(
      ({ domain, libraryId, title, readOnly }) =>
        `- ${domain} / ${libraryId}：${title}${readOnly ? "（只读）" : ""}`,
    ),
  ].join("\n");
}

export function managerSystemPrompt(
  profile: LibraryAgentProfile,
  workspace: LibraryAgentWorkspaceSnapshot,
  mode: LibraryWriteApprovalMode,
): string {
  return [
    librarySystemPrompt(profile, workspace, mode),
    LIBRARY_MANAGEMENT_INVOCATION_POLICY,
    "你是受委派的管理子智能体，当前目标库已经由主智能体确定。你只能管理这一个库。遇到需要用户确认的问题时，把问题写进最终回复交还主智能体，不要自行猜测，也不要越出范围写入。",
    `当前目标库：${workspace.title} / ${workspace.libraryId}`,
  ].join("\n\n");
}

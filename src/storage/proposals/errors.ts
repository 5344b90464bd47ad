import { QuillmereError } from "@/domain/core/app-error";
import { cutText } from "@/domain/core/text/cut-text";
import { changesNothing } from "@/domain/proposals/applying/changes-nothing";
import type { Creation } from "@/domain/proposals/applying/missing-creation";
import { changedObjectName } from "@/domain/proposals/object-names";
import type { AgentProposal } from "@/domain/proposals/proposal";

/** The work has a transaction that is not finished. */
export class AgentProposalTransactionBusyError extends QuillmereError {
  override readonly name = "AgentProposalTransactionBusyError";

  constructor(message = "作品存在尚未完成的写入事务，请恢复后重试。") {
    super("storage", message);
  }
}

/** A file of the work is not what a transaction was built on. */
export class AgentProposalTransactionConflictError extends QuillmereError {
  override readonly name = "AgentProposalTransactionConflictError";

  constructor(message = "提案基于的作品内容已发生变化，请检查差异后重新确认。") {
    super("busy", message);
  }
}

/** The texts have changed in the very lines that a proposal changes or removes. */
export class ProposalOutdatedError extends AgentProposalTransactionConflictError {
  /** `current` is based on the work of today, so that its card shows the difference from that. */
  constructor(readonly current: AgentProposal) {
    super(changesNothing(current) ? NOTHING_LEFT : undefined);
  }
}

const NOTHING_LEFT = "它要改的文字已经不在了，重新确认也不会改动作品。不需要时请拒绝它。";

/** A proposal builds on an object that another one has yet to create. */
export class ProposalCreationWaitsError extends QuillmereError {
  override readonly name = "ProposalCreationWaitsError";

  constructor(creation: Creation) {
    super("busy", `请先接受新建${nameOf(creation)}的修改。`);
  }
}

/** A proposal changes what another one, which still waits for the author, has yet to write. */
export class ProposalEarlierWaitsError extends QuillmereError {
  override readonly name = "ProposalEarlierWaitsError";

  constructor({ summary }: AgentProposal) {
    super("busy", `这项修改接着另一项写：「${cutText(summary, 40)}」。请先接受或拒绝那一项。`);
  }
}

/** Another proposal, which still waits for the author, has nothing to be written into without this one. */
export class ProposalNeededError extends QuillmereError {
  override readonly name = "ProposalNeededError";

  constructor(waiting: AgentProposal) {
    super(
      "busy",
      `另一项修改「${changedObjectName(waiting)}」要用到它。两项都不要时，请先拒绝那一项。`,
    );
  }
}

/** Why a proposal can never be accepted, when the author has refused the object that it builds on. */
export function creationGone(creation: Creation, state: "rejected" | "undone"): string {
  const refused = state === "rejected" ? "拒绝" : "撤销";
  return `新建${nameOf(creation)}的修改已被${refused}，这项修改没有可写入的对象。请拒绝它；仍需要时，让智能体重新创建。`;
}

function nameOf({ title, target }: Creation): string {
  return title === target.id ? "对象" : `「${title}」`;
}

/** The stored proposal is not the revision that a write was meant to replace. */
export class AgentProposalRevisionConflictError extends QuillmereError {
  override readonly name = "AgentProposalRevisionConflictError";

  constructor() {
    super("busy", "提案已发生变化，请刷新后重试。");
  }
}

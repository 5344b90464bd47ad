import { QuillmereError } from "@/domain/core/app-error";
import type { Creation } from "@/domain/proposals/applying/waiting-creation";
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

  constructor() {
    super("busy", "提案基于的作品内容已发生变化，请重新生成或审阅。");
  }
}

/** The texts have changed in the very lines that a proposal changes or removes. */
export class ProposalOutdatedError extends AgentProposalTransactionConflictError {
  /**
   * `current` is based on the work of today, so that its card shows the difference from that. The
   * explanation tells of what the card doesn't show, and may be empty.
   */
  constructor(
    readonly current: AgentProposal,
    readonly explanation = "",
  ) {
    super();
  }
}

/** A proposal builds on an object that another one has yet to create. */
export class ProposalCreationWaitsError extends QuillmereError {
  override readonly name = "ProposalCreationWaitsError";

  constructor({ title, target }: Creation) {
    const name = title === target.id ? "它" : `「${title}」`;
    super("busy", `请先接受新建${name}的修改。`);
  }
}

/** The stored proposal is not the revision that a write was meant to replace. */
export class AgentProposalRevisionConflictError extends QuillmereError {
  override readonly name = "AgentProposalRevisionConflictError";

  constructor() {
    super("busy", "提案已发生变化，请刷新后重试。");
  }
}

import { QuillmereError } from "@/domain/core/app-error";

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

/** The stored proposal is not the revision that a write was meant to replace. */
export class AgentProposalRevisionConflictError extends QuillmereError {
  override readonly name = "AgentProposalRevisionConflictError";

  constructor() {
    super("busy", "提案已发生变化，请刷新后重试。");
  }
}

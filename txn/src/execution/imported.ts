import { APPROVED_APPROVAL_STATES, OPEN_APPROVAL_STATES, type ExecutionResult } from "@plenvaro/contracts";
import { EXECUTABLE_KINDS, updateCard } from "../cards/cards.ts";
import { route } from "../cards/routing.ts";
import { linkedChange } from "../changes/linked-change.ts";
import type { TxnRuntime } from "../runtime.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { bookChange } from "./change-execution.ts";
import { currentSnapshot, matchesSnapshot } from "./execution-snapshot.ts";

const MAY_HAVE_LEFT: ExecutionResult = {
  status: "unknown",
  error: { message: "这张卡是从数据包里导入的，打包之后可能已经施行过了。先去核对，再决定重试还是放弃。" },
};

/**
 * For a brand whose cards came from a copy. Those that it holds as approved may have been applied since, so they wait
 * for a person. An undecided card in which the import replaced ids is frozen anew, or nobody could decide it.
 */
export async function settleImported(runtime: TxnRuntime, workspace_id: string): Promise<void> {
  const { store } = runtime;
  await runtime.commit((announce) => {
    for (const item of store.listApprovals({ workspace_id, state: APPROVED_APPROVAL_STATES, kind: EXECUTABLE_KINDS })) {
      const change = linkedChange(runtime, item);
      if (change) bookChange(runtime, announce, change, MAY_HAVE_LEFT);
      else recordApply(runtime, announce, item, attemptFacts(runtime, item.id), MAY_HAVE_LEFT);
    }
    for (const item of store.listApprovals({ workspace_id, state: [...OPEN_APPROVAL_STATES, "deferred"] })) {
      if (matchesSnapshot(runtime, item)) continue;
      route(runtime, announce, updateCard(runtime, item, { execution_snapshot: currentSnapshot(runtime, item) }));
    }
  });
}

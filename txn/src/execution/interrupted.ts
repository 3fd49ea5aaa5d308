import type { ExecutionResult } from "@plenvaro/contracts";
import type { ApplyQueue } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { requireCard } from "../cards/cards.ts";
import { bookChange } from "./change-execution.ts";
import { applyKeyOf, draftKeyOf, requireChange } from "../changes/changes.ts";
import type { TxnRuntime } from "../runtime.ts";

const INTERRUPTED: ExecutionResult = {
  status: "unknown",
  error: { message: "施行到一半程序停了，不知道做成没有。先去核对，再决定重试还是放弃。" },
};

/**
 * Ends the cards and changes that are stored as applying while nobody applies them: a crash left them behind. They may
 * have been done or not, so nothing tries them again without a person.
 */
export async function endInterrupted(runtime: TxnRuntime, queue: ApplyQueue, now: string): Promise<void> {
  const { store } = runtime;
  for (const { id, ...change } of store.listChanges({ status: ["applying"] })) {
    await runtime.commit((announce) =>
      queue.whenIdle(applyKeyOf(change), now, () => {
        const current = requireChange(runtime, id);
        if (current.status === "applying") bookChange(runtime, announce, current, INTERRUPTED);
      }),
    );
  }
  for (const { id, ...draft } of store.listApprovals({ kind: "outbound_draft", state: ["applying"] })) {
    await runtime.commit((announce) =>
      queue.whenIdle(draftKeyOf(draft), now, () => {
        const current = requireCard(runtime, id);
        if (current.state !== "applying") return;
        recordApply(runtime, announce, current, attemptFacts(runtime, id), INTERRUPTED);
      }),
    );
  }
}

import {
  APPROVED_APPROVAL_STATES,
  isApprovedApproval,
  type ApprovalItem,
  type ChangeRecord,
  type ChangeStatus,
  type ExecutionResult,
  type ExecutionSnapshot,
  type RecordRef,
} from "@plenvaro/contracts";
import { aboutChange } from "../announcing.ts";
import { ApplyQueue } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { messageOf } from "./attempt.ts";
import { isDue } from "../cards/card-lifetime.ts";
import { EXECUTABLE_KINDS, requireCard } from "../cards/cards.ts";
import { bookChange, executeChange, finishChange, snapshotOfChange } from "./change-execution.ts";
import { applyKeyOf, closeChange, draftKeyOf, isApprovedChange, requireChange } from "../changes/changes.ts";
import { executeDraft } from "./draft-execution.ts";
import { endInterrupted } from "./interrupted.ts";
import { linkedChange } from "../changes/linked-change.ts";
import { changeIdOf } from "../cards/payload.ts";
import type { ApplyOptions } from "../ports.ts";
import { cumulativePct } from "../changes/price-change.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

export interface ApplyEntry {
  change: ChangeRecord;
  status: ChangeStatus;
  error?: { code: "provider_error"; message: string; retryable: false };
}

/** What a person found out about a change that ended in doubt. */
export interface Reconciliation {
  status: "applied" | "not_applied";
  execution_id?: string;
  outcome_ref?: RecordRef;
  message?: string;
}

/** Carries out what was approved: each thing once, at its time, and one at a time for each target. */
export class Executor {
  private readonly runtime: TxnRuntime;
  private readonly queue: ApplyQueue;

  constructor(runtime: TxnRuntime) {
    this.runtime = runtime;
    this.queue = new ApplyQueue(runtime);
  }

  withApplyLock<T>(key: string, fn: (fencingToken: number) => Promise<T>): Promise<T> {
    return this.queue.withApplyLock(key, fn);
  }

  /** Applies an approved change. Before its time it gives the change as it is. */
  async apply(change_id: string, options: ApplyOptions = {}): Promise<ChangeRecord> {
    const key = applyKeyOf(requireChange(this.runtime, change_id));
    return this.withApplyLock(key, (token) => executeChange(this.runtime, change_id, token, options));
  }

  /** Applies one after another. One that fails doesn't keep the others. */
  async applyAll(change_ids: readonly string[], options: ApplyOptions = {}): Promise<ApplyEntry[]> {
    const entries: ApplyEntry[] = [];
    for (const id of change_ids) {
      try {
        const change = await this.apply(id, options);
        entries.push({ change, status: change.status });
      } catch (error) {
        const change = requireChange(this.runtime, id);
        const failure = { code: "provider_error", message: messageOf(error), retryable: false } as const;
        entries.push({ change, status: change.status, error: failure });
      }
    }
    return entries;
  }

  /** Applies an approved card. Before its time it gives the card as it is. */
  async applyApproval(item_id: string, options: ApplyOptions = {}): Promise<ApprovalItem> {
    const item = requireCard(this.runtime, item_id);
    if (!isApprovedApproval(item)) throw new TxnError("not_approved", `状态 ${item.state} 不可施行`);
    if (item.kind === "staged_change") {
      const change_id = changeIdOf(item);
      if (change_id === undefined) throw new TxnError("invalid_input", "staged_change 审批项缺 change_id");
      await this.apply(change_id, options);
      return requireCard(this.runtime, item_id);
    }
    if (item.kind !== "outbound_draft") throw new TxnError("invalid_input", `${item.kind} 无执行器（v1）`);
    return this.withApplyLock(draftKeyOf(item), (token) =>
      executeDraft(this.runtime, item_id, token, options, (id) => this.applyChild(id, options)),
    );
  }

  /**
   * Applies every approved card whose time has come, and ends and publishes what a crash left behind. Gives the cards that
   * ended. Fails, when all else is done, if there are events that can't be published.
   */
  async applyDue(now: string = this.runtime.now()): Promise<ApprovalItem[]> {
    const { store, opts } = this.runtime;
    await endInterrupted(this.runtime, this.queue, now);
    const due = store
      .listApprovals({ state: APPROVED_APPROVAL_STATES, kind: EXECUTABLE_KINDS })
      .filter((item) => !opts.timedElsewhere?.(item) && this.isReady(item, now));
    const items = await Promise.all(due.map(({ id }) => this.applyOrFail(id, now)));
    await this.runtime.publishPending();
    return items.filter((item) => item !== undefined).filter((item) => !isApprovedApproval(item));
  }

  /** Settles a change of which nobody knew whether it was applied. */
  async reconcile(change_id: string, outcome: Reconciliation): Promise<ChangeRecord> {
    const { status } = requireChange(this.runtime, change_id);
    if (status !== "unknown") throw new TxnError("conflict", `只有 unknown 需要对账（当前 ${status}）`);
    const { execution_id, outcome_ref, message = "对账确认未施行" } = outcome;
    const result: ExecutionResult =
      outcome.status === "applied"
        ? { status: "ok", execution_id, outcome_ref }
        : { status: "failed", execution_id, error: { message } };
    return finishChange(this.runtime, change_id, result);
  }

  /** Takes an approved change back while its window is open. */
  async cancel(change_id: string): Promise<ChangeRecord> {
    const { policy, store } = this.runtime;
    return this.runtime.commit((announce) => {
      const change = requireChange(this.runtime, change_id);
      if (!isApprovedChange(change)) throw new TxnError("conflict", `状态 ${change.status} 不可取消`);
      const approvedMs = Date.parse(change.approval?.at ?? change.updated_at);
      if (Date.parse(this.runtime.now()) - approvedMs >= policy.cancel_window_sec * 1_000) {
        throw new TxnError("conflict", "取消窗口已关闭");
      }
      const cancelled = closeChange(this.runtime, change, "withdrawn");
      const item = change.approval && store.getApproval(change.approval.item_id);
      if (item) recordApply(this.runtime, announce, item);
      announce("change.withdrawn", {
        ...aboutChange(change),
        actor: { kind: "system", id: policy.executor_id },
        payload: { reason: "cancelled_in_window" },
      });
      return cancelled;
    });
  }

  /** Gives up applying a card, so that a person can try again. Nothing when it isn't waiting to be applied. */
  async failApproval(
    item_id: string,
    message: string,
    { from_applying = false }: { from_applying?: boolean } = {},
  ): Promise<ApprovalItem | undefined> {
    return this.runtime.commit((announce) => {
      const item = requireCard(this.runtime, item_id);
      if (!isApprovedApproval(item) && !(from_applying && item.state === "applying")) return undefined;
      // What had begun may still have been done.
      const status = item.state === "applying" ? "unknown" : "failed";
      const result: ExecutionResult = { status, error: { message } };
      const change = linkedChange(this.runtime, item);
      const facts = attemptFacts(this.runtime, change?.id ?? item_id);
      if (change?.status === "applying") bookChange(this.runtime, announce, change, result);
      else if (change && isApprovedChange(change))
        bookChange(this.runtime, announce, { ...change, apply: facts }, result);
      else recordApply(this.runtime, announce, item, facts, result);
      return requireCard(this.runtime, item_id);
    });
  }

  snapshotOf(
    change: ChangeRecord,
    item: ApprovalItem | undefined,
    record_version: string | undefined,
    mandate_hash: string,
  ): ExecutionSnapshot {
    return snapshotOfChange(this.runtime, change, item, record_version, mandate_hash);
  }

  cumulativePctExcluding(change: ChangeRecord, now: string): number {
    return cumulativePct(this.runtime, change, now, change.id);
  }

  /** The child may be due itself, and have been applied while this waited for its turn. */
  private applyChild(change_id: string, options: ApplyOptions): Promise<ChangeRecord> {
    const key = applyKeyOf(requireChange(this.runtime, change_id));
    return this.withApplyLock(key, async (token) => {
      const change = requireChange(this.runtime, change_id);
      return isApprovedChange(change) ? executeChange(this.runtime, change_id, token, options) : change;
    });
  }

  /** A target that is being worked on can wait for the next pass: what is slow must not pile up. */
  private isReady(item: ApprovalItem, now: string): boolean {
    const change = linkedChange(this.runtime, item);
    const key = change ? applyKeyOf(change) : draftKeyOf(item);
    return isDue(this.runtime, item, { now }) && !this.queue.isBusy(key);
  }

  private async applyOrFail(id: string, now: string): Promise<ApprovalItem | undefined> {
    try {
      return await this.applyApproval(id, { now });
    } catch (error) {
      // Somebody else is working on the target. The card stays due.
      if (error instanceof TxnError && error.code === "conflict") return undefined;
      return this.failApproval(id, messageOf(error));
    }
  }
}

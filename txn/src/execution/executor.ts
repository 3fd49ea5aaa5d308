import {
  isApprovedApproval,
  type ApprovalItem,
  type ChangeRecord,
  type ChangeStatus,
  type ExecutionResult,
  type ExecutionSnapshot,
  type RecordRef,
} from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import { aboutChange } from "../announcing.ts";
import { ApplyQueue } from "./apply-queue.ts";
import { attemptFacts, recordApply } from "./apply-record.ts";
import { mayApply } from "../cards/card-lifetime.ts";
import { requireCard } from "../cards/cards.ts";
import { bookChange, executeChange, finishChange, snapshotOfChange } from "./change-execution.ts";
import { applyKeyOf, closeChange, draftKeyOf, isApprovedChange, requireChange } from "../changes/changes.ts";
import { nextChildToApply } from "./child-changes.ts";
import { executeDraft } from "./draft-execution.ts";
import { dueCards } from "./due-cards.ts";
import { UnstoredResultError } from "./unstored-results.ts";
import { settleImported } from "./imported.ts";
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

/** What a person found out about a change whose outcome was unknown. */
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
  /** For each card, how many passes in a row have failed before anything was attempted. */
  private readonly preflightFailures = new Map<string, number>();

  constructor(runtime: TxnRuntime) {
    this.runtime = runtime;
    this.queue = new ApplyQueue(runtime);
  }

  withApplyLock<T>(key: string, fn: (fencingToken: number) => Promise<T>): Promise<T> {
    return this.queue.withApplyLock(key, fn);
  }

  /** Applies an approved change. Before its time, and while it is held, it gives the change as it is. */
  async apply(change_id: string, options: ApplyOptions = {}): Promise<ChangeRecord> {
    const key = applyKeyOf(requireChange(this.runtime, change_id));
    return this.queue.inTurn(key, () =>
      this.queue.inSlot(key, (token) => executeChange(this.runtime, change_id, token, options)),
    );
  }

  /** Applies one after another. One that fails doesn't stop the others. */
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

  /** Applies an approved card. Before its time, and while it is held, it gives the card as it is. */
  async applyApproval(item_id: string, options: ApplyOptions = {}): Promise<ApprovalItem> {
    const item = requireCard(this.runtime, item_id);
    if (!isApprovedApproval(item)) throw new TxnError("not_approved", `状态 ${item.state} 不可施行`);
    return this.applyCard(item, options);
  }

  /**
   * Applies every approved card whose time has come, and ends and publishes what a crash left behind. Gives the cards that
   * ended. Fails, when all else is done, if there are results that can't be stored or events that can't be published. Once
   * the signal has fired, the cards that still wait for their turn are left approved.
   */
  async applyDue(now: string = this.runtime.now(), signal?: AbortSignal): Promise<ApprovalItem[]> {
    const failures: unknown[] = await this.runtime.unstoredResults.storeAll();
    await endInterrupted(this.runtime, this.queue, now);
    const due = dueCards(this.runtime, this.queue, now);
    const ended: ApprovalItem[] = [];
    for (const outcome of await Promise.allSettled(due.map((item) => this.applyOrFail(item, now, signal)))) {
      if (outcome.status === "rejected") failures.push(outcome.reason);
      else if (outcome.value && !isApprovedApproval(outcome.value)) ended.push(outcome.value);
    }
    await this.runtime.publishPending().catch((error: unknown) => failures.push(error));
    if (failures.length > 0) throw failures[0];
    return ended;
  }

  /** Before the first pass over a brand's cards that came from a copy. */
  settleImported(workspace_id: string): Promise<void> {
    return settleImported(this.runtime, workspace_id);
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

  private async applyCard(item: ApprovalItem, options: ApplyOptions, signal?: AbortSignal): Promise<ApprovalItem> {
    if (item.kind === "outbound_draft") {
      return this.queue.inTurn(draftKeyOf(item), () => this.applyDraft(item.id, options, signal), signal);
    }
    if (item.kind !== "staged_change") throw new TxnError("invalid_input", `${item.kind} 无执行器（v1）`);
    const id = changeIdOf(item);
    if (id === undefined) throw new TxnError("invalid_input", "staged_change 审批项缺 change_id");
    const change = linkedChange(this.runtime, item);
    if (!change) throw new TxnError("not_found", `变更不存在：${id}`, { id });
    if (!isApprovedChange(change)) throw new TxnError("not_approved", `变更状态 ${change.status} 不可施行`);
    await this.applyIfStillApproved(id, options, signal);
    return requireCard(this.runtime, item.id);
  }

  /** The draft takes its slot after its changes: holding one while they wait for theirs could deadlock. */
  private async applyDraft(id: string, options: ApplyOptions, signal?: AbortSignal): Promise<ApprovalItem> {
    const { runtime, queue } = this;
    const item = requireCard(runtime, id);
    if (!isApprovedApproval(item) || !mayApply(runtime, item, options)) return item;
    for (let child; (child = nextChildToApply(runtime, item)) !== undefined;) {
      const { status } = await this.applyIfStillApproved(child, options, signal);
      if (status !== "applied") break;
    }
    return queue.inSlot(draftKeyOf(item), (token) => executeDraft(runtime, item, token, options), signal);
  }

  /** A change is reached by its own card and by the replies that tell of it: another may apply it while this one waits. */
  private applyIfStillApproved(change_id: string, options: ApplyOptions, signal?: AbortSignal): Promise<ChangeRecord> {
    const key = applyKeyOf(requireChange(this.runtime, change_id));
    const execute = async (token: number): Promise<ChangeRecord> => {
      const change = requireChange(this.runtime, change_id);
      return isApprovedChange(change) ? executeChange(this.runtime, change_id, token, options) : change;
    };
    return this.queue.inTurn(key, () => this.queue.inSlot(key, execute, signal), signal);
  }

  /** Nothing when the card stays due. */
  private async applyOrFail(item: ApprovalItem, now: string, signal?: AbortSignal): Promise<ApprovalItem | undefined> {
    const { id } = item;
    try {
      const applied = await this.applyCard(item, { now }, signal);
      this.preflightFailures.delete(id);
      return applied;
    } catch (error) {
      if (error instanceof UnstoredResultError) throw error;
      const isTargetBusy = error instanceof TxnError && error.code === "conflict";
      if (isTargetBusy || (signal?.aborted && error === signal.reason)) return undefined;
      const failures = (this.preflightFailures.get(id) ?? 0) + 1;
      // A TxnError says what is wrong with the card. Anything else comes from a port or the database, and may pass.
      if (!(error instanceof TxnError) && failures < this.runtime.policy.max_preflight_tries) {
        this.preflightFailures.set(id, failures);
        this.runtime.report(error);
        return undefined;
      }
      this.preflightFailures.delete(id);
      return this.failApproval(id, messageOf(error));
    }
  }
}

import { type CallMeta, type CallUsage, ctxOf, type ModelRef, type TokenUsage } from "../call.ts";
import type { Emit } from "../events.ts";
import type { GatewayOptions } from "../options.ts";
import { BudgetLedger, type Reservation } from "./budget-ledger.ts";
import { featureOf, spentOf, USAGE_EVENT, type UsageKind, type UsagePayload, type UsageRecord } from "./usage.ts";

/** A server runs for months. What is older lives on in the "model.usage" events. */
const USAGE_RECORDS_KEPT = 100_000;

export interface MeteredCall extends Pick<UsagePayload, "step" | "static_prefix_hash"> {
  kind: UsageKind;
  meta: CallMeta;
}

/** The reservation of one call. Disposing it releases what wasn't settled, so no path leaves it open. */
export interface Tab extends Disposable {
  settle(model: ModelRef, usage: TokenUsage, cost_base: number): CallUsage;
  /** For an attempt that failed but used tokens. The reservation stays open. */
  charge(model: ModelRef, usage: TokenUsage, cost_base: number): CallUsage;
  /** Reserves this amount in place of the earlier one, or fails as `open` does. */
  renew(amount: number): void;
}

/** Books every call in three places: the budget, the usage records and the event log. */
export class Meter {
  readonly ledger: BudgetLedger;
  readonly records: UsageRecord[] = [];
  private readonly clock: GatewayOptions["clock"];
  private readonly emit: Emit;

  constructor({ clock, policy, latestUsageEvent }: GatewayOptions, emit: Emit) {
    this.clock = clock;
    this.emit = emit;
    this.ledger = new BudgetLedger(policy.budget ?? {}, {
      spentBefore: (workspace_id) => spentOf(latestUsageEvent?.(workspace_id)?.payload),
      onFrozen: (cap, used, ctx, period) => emit("model.budget_frozen", ctx, { period, cap, used }),
      onRunExhausted: (used, cap, ctx) => emit("model.run_budget_exhausted", ctx, { used, cap }),
    });
  }

  /** Fails with `budget_exhausted` when a cap can't take the amount. */
  open(call: MeteredCall, amount: number, run_cap?: number): Tab {
    const started = this.clock.now();
    const ctx = ctxOf(call.meta);
    let reservation = this.ledger.reserve({ ctx, at: started, amount, run_cap });
    return {
      settle: (model, usage, cost_base) => this.book(call, model, { ...usage, cost_base }, started, reservation),
      charge: (model, usage, cost_base) => this.book(call, model, { ...usage, cost_base }, started),
      renew: (next) => {
        this.ledger.release(reservation);
        reservation = this.ledger.reserve({ ctx, at: this.clock.now(), amount: next, run_cap });
      },
      [Symbol.dispose]: () => this.ledger.release(reservation),
    };
  }

  book(call: MeteredCall, model: ModelRef, usage: CallUsage, started: string, reservation?: Reservation): CallUsage {
    const { meta, ...facts } = call;
    const { assignment_id, role_id, run_id, purpose, person_id } = meta;
    const { input_tokens, output_tokens, cached_tokens, cache_write_tokens, cost_base } = usage;
    const ctx = ctxOf(meta);
    const at = this.clock.now();
    const duration_ms = Math.max(0, Date.parse(at) - Date.parse(started));
    const figures = { model, input_tokens, output_tokens, cached_tokens, cost_base, duration_ms };

    const spent = reservation ? this.ledger.settle(reservation, cost_base, at) : this.ledger.charge(ctx, cost_base, at);
    if (this.records.push({ ...ctx, ...figures, at }) > USAGE_RECORDS_KEPT) this.records.splice(0, 1000);
    const payload: UsagePayload = {
      assignment_id,
      role_id,
      run_id,
      purpose,
      ...(person_id !== undefined && { person_id }),
      feature: featureOf(meta),
      ...figures,
      ...(cache_write_tokens !== undefined && { cache_write_tokens }),
      ...facts,
      spent,
    };
    this.emit(USAGE_EVENT, ctx, payload);
    return usage;
  }
}

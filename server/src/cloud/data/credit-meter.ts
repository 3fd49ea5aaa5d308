import { ApiError } from "@plenvaro/api";
import type { DataCapabilityView, SpendReport } from "@plenvaro/api/routes/cloud/data";
import {
  dataActionCapText,
  type DataCreditCaps,
  dataDayCapText,
  dataEstimateLine,
  dataSpentLine,
  roundCredits,
} from "@plenvaro/contracts/cloud";
import type { Store } from "@plenvaro/core";
import { estimateUnits } from "./estimate-units.ts";

/** Their rows stay that long, so that a report that comes again still finds its task finished. */
const RUNS_KEPT = 500;
const ROWS_KEPT = RUNS_KEPT * 4;

/** Whose step of work spends, if it is one step of an agent. */
export interface SpendScope {
  action_id?: string | undefined;
}

/** Credits that count against the caps from before the cloud is asked, until what they really cost is known. */
export interface Reservation {
  id: number;
  capability: string;
  estimate: number | undefined;
  /** An earlier request with the same key has made it, and may have been carried out. */
  isRepeat?: boolean;
  /** What that request has bought. */
  task_id?: string;
}

interface Row {
  id: number;
  capability: string;
  credits: number;
  task_id: string | null;
  idempotency_key: string | null;
  at: string;
}

export interface CreditMeterOptions {
  store: Store;
  caps: () => DataCreditCaps;
  now: () => string;
  /** The brand's day. */
  today: () => string;
}

/** What a brand spends on data. It is stored, so neither calls made together nor a restart get past the caps. */
export class DataCreditMeter {
  private readonly options: CreditMeterOptions;

  constructor(options: CreditMeterOptions) {
    this.options = options;
  }

  estimate(view: DataCapabilityView, input: Record<string, unknown>, max_items?: number): number | undefined {
    const { credits_per_unit: price } = view;
    return price === undefined ? undefined : roundCredits(estimateUnits(view, input, max_items) * price);
  }

  daySpent(): number {
    return this.sumOf("day = ?", this.options.today());
  }

  /** Checks the caps and reserves the estimate in one step. A repeated key gives what it has reserved or bought. */
  check(capability: string, estimate: number | undefined, scope: SpendScope, idempotency_key?: string): Reservation {
    const { store, now, today } = this.options;
    const credits = Math.max(0, estimate ?? 0);
    return store.transaction(() => {
      const known =
        idempotency_key === undefined
          ? undefined
          : store.prepare<Row>("SELECT * FROM data_credits WHERE idempotency_key = ?").get(idempotency_key);
      if (known?.task_id) return { id: known.id, capability, estimate, isRepeat: true, task_id: known.task_id };
      // The cloud may never have seen the first request, and this one may ask for more.
      const more = credits - (known?.credits ?? 0);
      if (more > 0) this.assertWithinCaps(more, scope);
      if (known) {
        store.prepare("UPDATE data_credits SET credits = max(credits, ?) WHERE id = ?").run(credits, known.id);
        return { id: known.id, capability, estimate, isRepeat: true };
      }
      const row = store
        .prepare<{ id: number }>(
          `INSERT INTO data_credits (day, action_id, capability, credits, is_open, idempotency_key, at)
           VALUES (?, ?, ?, ?, 1, ?, ?) RETURNING id`,
        )
        .get(today(), scope.action_id ?? null, capability, credits, idempotency_key ?? null, now());
      return { id: row?.id ?? 0, capability, estimate };
    });
  }

  /** The cloud has refused: nothing was spent, unless on an earlier request. */
  release({ id, isRepeat = false }: Reservation): void {
    if (isRepeat) return;
    this.options.store.prepare("DELETE FROM data_credits WHERE id = ? AND is_open = 1 AND task_id IS NULL").run(id);
  }

  /** On the day on which it was reserved. */
  record({ id, capability, estimate }: Reservation, actual: number): SpendReport {
    this.settle(id, actual);
    return {
      capability,
      estimate_credits: estimate ?? actual,
      actual_credits: actual,
      estimate_line: dataEstimateLine(estimate ?? actual),
      spent_line: dataSpentLine(actual),
      day_spent_credits: this.daySpent(),
    };
  }

  /** Reported again, a task counts once. */
  taskSubmitted({ id }: Reservation, task_id: string, reserved: number): void {
    const { store } = this.options;
    store.transaction(() => {
      const known = this.rowOfTask(task_id);
      if (known?.id === id) return;
      if (known) store.prepare("DELETE FROM data_credits WHERE id = ?").run(id);
      else store.prepare("UPDATE data_credits SET task_id = ?, credits = ? WHERE id = ?").run(task_id, reserved, id);
    });
  }

  taskFinished(task_id: string, actual: number): void {
    const row = this.rowOfTask(task_id);
    if (row) this.settle(row.id, actual);
  }

  /** What was reserved before that time for tasks of which the cloud has never confirmed the submission. */
  unanswered(before: string): { reservation: Reservation; idempotency_key: string }[] {
    return this.options.store
      .prepare<Row>(
        `SELECT * FROM data_credits
         WHERE is_open = 1 AND task_id IS NULL AND idempotency_key IS NOT NULL AND at < ?`,
      )
      .all(before)
      .flatMap(({ id, capability, credits, idempotency_key }) =>
        idempotency_key === null ? [] : { reservation: { id, capability, estimate: credits }, idempotency_key },
      );
  }

  /** Of earlier days. Nothing at the cloud runs as long as it takes to spend so often. */
  prune(): void {
    this.options.store
      .prepare("DELETE FROM data_credits WHERE day < ? AND id <= (SELECT max(id) FROM data_credits) - ?")
      .run(this.options.today(), ROWS_KEPT);
  }

  private settle(id: number, actual: number): void {
    this.options.store
      .prepare("UPDATE data_credits SET credits = ?, is_open = 0 WHERE id = ? AND is_open = 1")
      .run(roundCredits(actual), id);
  }

  private rowOfTask(task_id: string): Row | undefined {
    return this.options.store.prepare<Row>("SELECT * FROM data_credits WHERE task_id = ?").get(task_id);
  }

  private assertWithinCaps(estimate: number, { action_id }: SpendScope): void {
    const { per_action_credits, per_day_credits } = this.options.caps();
    const ofAction = action_id === undefined ? 0 : this.sumOf("action_id = ?", action_id);
    const afterAction = roundCredits(ofAction + estimate);
    if (afterAction > per_action_credits) {
      throw overCap(dataActionCapText(afterAction, per_action_credits), {
        reason: "per_action_cap",
        estimate_credits: estimate,
        cap_credits: per_action_credits,
      });
    }
    const day_spent_credits = this.daySpent();
    if (roundCredits(day_spent_credits + estimate) > per_day_credits) {
      throw overCap(dataDayCapText(day_spent_credits, estimate, per_day_credits), {
        reason: "per_day_cap",
        estimate_credits: estimate,
        day_spent_credits,
        cap_credits: per_day_credits,
      });
    }
  }

  private sumOf(condition: "day = ?" | "action_id = ?", value: string): number {
    const sum = `SELECT total(credits) AS credits FROM data_credits WHERE ${condition}`;
    return roundCredits(this.options.store.prepare<{ credits: number }>(sum).get(value)?.credits ?? 0);
  }
}

function overCap(message: string, details: object): ApiError {
  return new ApiError("budget_exhausted", message, { status: 402, details });
}

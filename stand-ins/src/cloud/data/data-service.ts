/*
 * Sells sample data for credits in two ways. A synchronous call checks the capability, reserves
 * credits, makes the items and settles in one pass. A task is stored in `tasks` with its
 * reservation still open, and the credits are settled or released when it ends. Delivering and
 * cancelling both end a task through `finish`, which writes the final sums into the view that
 * callers read. Callers reach a task only through their own workspace.
 */
import { randomUUID } from "node:crypto";
import {
  DATA_TASK_TERMINAL_STATUSES,
  type DataCapability,
  dataCapabilityIds,
  dataCapabilitySpec,
  roundCredits,
  YOUTUBE_CHANNEL_EMAIL_CAPABILITY,
} from "@plenvaro/contracts/cloud";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { textsOf } from "@plenvaro/contracts/lenient";
import type { CloudPrincipal } from "../accounts/accounts.ts";
import { type Reservation, StandInWalletError, type StandInWallet } from "../money/wallet.ts";

/**
 * Counted from the end of the task, not from its start: one that is over on 1 January at 12:00
 * keeps its items until 8 January at 12:00.
 */
const TASK_RETENTION_MS = 7 * DAY_MS;
const ITEMS_PER_PAGE = 20;
/**
 * The cap for a capability whose spec sets no `max_items`. It is then the default count as well,
 * unless the spec has `default_items`.
 */
const MOST_ITEMS = 100;

export type DataErrorCode = "not_found" | "not_implemented" | "insufficient_credits" | "conflict" | "gone";

export class StandInDataError extends Error {
  readonly code: DataErrorCode;

  constructor(code: DataErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * `reserved_credits` is fixed when the task is made, while `credits` stays 0 until it ends. The
 * optional fields are absent until `finish` sets them together.
 */
export interface DataTaskView {
  id: string;
  capability: string;
  status: string;
  max_items: number;
  item_count: number;
  reserved_credits: number;
  credits: number;
  refunded_credits?: number;
  created_at: string;
  finished_at?: string;
  expires_at?: string;
  source: "stand_in";
}

export interface DataTask {
  view: DataTaskView;
  items: object[];
  /**
   * There as long as credits are held. `finish` deletes it after settling or releasing, so that
   * the same reservation isn't closed twice.
   */
  reservation?: Reservation;
  /** For a channel e-mail task: its channels, and how it ended. */
  subject?: { channels: string[]; outcome?: "finished" | "aborted" };
  workspace_id: string;
  /**
   * Compared together with `workspace_id`, so two workspaces can use the same key for different
   * tasks.
   */
  idempotency_key?: string;
}

export interface TaskInput {
  capability: string;
  input: Record<string, unknown>;
  max_items?: number | undefined;
  idempotency_key?: string | undefined;
}

export interface DataServiceOptions {
  wallet: StandInWallet;
  now: () => string;
  /** Credits for one unit. */
  prices: ReadonlyMap<string, number>;
}

/** Data for credits: calls that answer at once, and tasks that reserve first and pay for what they deliver. */
export class DataServiceStandIn {
  readonly tasks = new Map<string, DataTask>();
  /** While true, tasks run on until somebody finishes them. Else the first look at one finds it done. */
  holdsTasks = false;
  private readonly options: DataServiceOptions;

  constructor(options: DataServiceOptions) {
    this.options = options;
  }

  /**
   * A capability that can't be bought is still listed, with a reason. It takes both a price and no
   * `default_off` to be available, so one that is off by default can show its `credits_per_unit`
   * all the same.
   */
  capabilities() {
    const capabilities = dataCapabilityIds().flatMap((id) => {
      const spec = dataCapabilitySpec(id);
      if (!spec) return [];
      const { default_off = false, input, ...shown } = spec;
      const credits_per_unit = this.options.prices.get(id);
      const available = credits_per_unit !== undefined && !default_off;
      return {
        ...shown,
        ...(credits_per_unit !== undefined && { credits_per_unit }),
        available,
        ...(!available && { reason: "这项能力现在没有开通。" }),
        input: input.map((field) => ({ ...field })),
      };
    });
    return { at: this.options.now(), capabilities };
  }

  /**
   * An unknown id or one of the other mode is `not_found`; a known one that is off or has no price
   * is `not_implemented`. `call` and `submit` run this before they reserve, so neither refusal
   * touches the wallet.
   */
  specOf(id: string, mode: DataCapability["mode"]): { spec: DataCapability; price: number } {
    const spec = dataCapabilitySpec(id);
    // An unknown id gives `undefined` here, which equals no mode, so this one test also rules out
    // a missing spec for the lines below.
    if (spec?.mode !== mode) {
      throw new StandInDataError("not_found", `没有「${id}」这项${mode === "sync" ? "同步" : "异步"}能力。`);
    }
    const price = this.options.prices.get(id);
    if (spec.default_off === true || price === undefined) {
      throw new StandInDataError("not_implemented", `「${spec.label_zh}」现在没有开通，这一次没有扣积分。`);
    }
    return { spec, price };
  }

  reserve(
    { org_id, workspace_id }: CloudPrincipal,
    capability: string,
    unit: string,
    quantity: number,
    credits: number,
    member?: string,
  ): Reservation {
    const request_id = `req_${randomUUID()}`;
    try {
      return this.options.wallet.reserve({
        org_id,
        workspace_id,
        capability,
        unit,
        quantity,
        credits,
        request_id,
        member,
      });
    } catch (error) {
      // The routes give a status only to `StandInDataError`, so a wallet refusal is translated
      // here. Other errors pass through unchanged.
      if (error instanceof StandInWalletError) throw new StandInDataError("insufficient_credits", error.message);
      throw error;
    }
  }

  /**
   * The reservation comes before the items, so a caller who is short of credits gets none. At 0.5
   * credits a unit, a `limit` of 30 within the cap reserves 15 credits and gives 30 items. A
   * capability sold by the call is one unit and one item, whatever the limit.
   */
  call(principal: CloudPrincipal, { capability, input }: TaskInput, member?: string) {
    const { spec, price } = this.specOf(capability, "sync");
    const quantity = spec.unit === "call" ? 1 : unitsOf(spec, input.limit);
    const reservation = this.reserve(
      principal,
      capability,
      spec.unit,
      quantity,
      roundCredits(price * quantity),
      member,
    );
    const items = sampleItems(spec, quantity, input);
    const credits = this.options.wallet.settle(reservation, quantity, reservation.credits);
    return { items, credits, cached: false, fetched_at: this.options.now() };
  }

  /** A repeated idempotency key gives the task that it made. */
  submit(principal: CloudPrincipal, asked: TaskInput, member?: string): DataTaskView {
    const { capability, input, max_items, idempotency_key } = asked;
    // Looked up before anything is checked or reserved, so a repeat costs nothing. It gets the
    // task as it stands now, even if the rest of the request differs.
    const known = idempotency_key === undefined ? undefined : this.taskWithKey(principal, idempotency_key);
    if (known) return { ...known.view };
    const { spec, price } = this.specOf(capability, "async");
    const channels = capability === YOUTUBE_CHANNEL_EMAIL_CAPABILITY ? textsOf(input.channels) : undefined;
    // Channels count once each: a, b and a again make 2 units. For other capabilities `max_items`
    // decides, then the longest list in the input, then the default of the spec.
    const quantity = channels ? new Set(channels).size : unitsOf(spec, max_items ?? longestListIn(input));
    const reserved_credits = roundCredits(price * quantity);
    const reservation = this.reserve(principal, capability, spec.unit, quantity, reserved_credits, member);
    const view: DataTaskView = {
      id: `dt_${randomUUID()}`,
      capability,
      status: "running",
      max_items: quantity,
      item_count: 0,
      reserved_credits,
      credits: 0,
      created_at: this.options.now(),
      source: "stand_in",
    };
    this.tasks.set(view.id, {
      view,
      items: [],
      reservation,
      workspace_id: principal.workspace_id,
      ...(channels && { subject: { channels } }),
      ...(idempotency_key !== undefined && { idempotency_key }),
    });
    // A copy, because `finish` changes the stored view in place and an answer already given has to
    // stay as it was.
    return { ...view };
  }

  taskWithKey({ workspace_id }: CloudPrincipal, key: string): DataTask | undefined {
    return this.tasks.values().find((task) => task.workspace_id === workspace_id && task.idempotency_key === key);
  }

  /**
   * Unless `holdsTasks` is set, looking is what ends a running task: `submit` answers "running",
   * and the first look after it "succeeded".
   */
  task(principal: CloudPrincipal, id: string): DataTaskView {
    const task = this.ownTask(principal, id);
    if (!this.holdsTasks) this.deliver(task);
    return { ...task.view };
  }

  /** Ends a task that still runs, with all that was asked for. */
  deliver(task: DataTask, items?: object[]): void {
    const spec = dataCapabilitySpec(task.view.capability);
    // A task that is over stays as it is, so a delivery after a cancel changes neither its items
    // nor its credits.
    if (!spec || isOver(task)) return;
    // The items have to be in place before `finish`, which counts them to work out the charge.
    task.items = items ?? sampleItems(spec, task.view.max_items, {});
    if (task.subject) this.finishChannelEmails(task, "finished", "succeeded");
    else this.finish(task, "succeeded");
  }

  /**
   * Delivers nothing itself, so a task that still runs is a `conflict`. The cursor is a start
   * index as text: of 45 items, "0" gives 20 and the cursor "20", "20" gives 20 and "40", and "40"
   * gives the last 5 without a `next_cursor`.
   */
  items(principal: CloudPrincipal, id: string, cursor = "0") {
    const { items, view } = this.ownTask(principal, id);
    if (!DATA_TASK_TERMINAL_STATUSES.includes(view.status)) throw new StandInDataError("conflict", "任务还没跑完。");
    // Compared as text, which follows time as long as the clock gives UTC times in the form of
    // `toISOString`. The moment of expiry itself already counts as gone.
    if ((view.expires_at ?? "") <= this.options.now()) throw new StandInDataError("gone", "结果过了保留期，已经删了。");
    const start = Number(cursor);
    const end = start + ITEMS_PER_PAGE;
    return { items: items.slice(start, end), ...(end < items.length && { next_cursor: String(end) }) };
  }

  /** Pays for the items that there are, unless the task has failed. */
  finish(task: DataTask, status: string): void {
    const { view, reservation, items } = task;
    const price = this.options.prices.get(view.capability) ?? 0;
    const finished_at = this.options.now();
    if (reservation) {
      // Being cancelled doesn't rule out payment, but having no items does. With 10 units at 2
      // credits, 20 are reserved; 4 items are settled at 8, which leaves a refund of 12.
      const isPaid = items.length > 0 && status !== "failed" && status !== "timed_out";
      if (!isPaid) this.options.wallet.release(reservation);
      view.credits = isPaid
        ? this.options.wallet.settle(reservation, items.length, roundCredits(price * items.length))
        : 0;
      delete task.reservation;
    }
    // Has to come after `view.credits` is set, because the refund is worked out from it.
    Object.assign(view, {
      status,
      item_count: items.length,
      finished_at,
      refunded_credits: roundCredits(view.reserved_credits - view.credits),
      expires_at: new Date(Date.parse(finished_at) + TASK_RETENTION_MS).toISOString(),
    });
  }

  /**
   * Cancelling a task that is already over is no error: it gives the view with which the task
   * ended.
   */
  cancel(principal: CloudPrincipal, id: string): DataTaskView {
    const task = this.ownTask(principal, id);
    if (!isOver(task)) {
      if (task.subject) this.finishChannelEmails(task, "aborted", "cancelled");
      else this.finish(task, "cancelled");
    }
    return { ...task.view };
  }

  private finishChannelEmails(task: DataTask, outcome: "finished" | "aborted", status: string): void {
    if (task.subject) task.subject.outcome = outcome;
    this.finish(task, status);
  }

  private ownTask({ workspace_id }: CloudPrincipal, id: string): DataTask {
    const task = this.tasks.get(id);
    // A task of another workspace gets the same answer as an unknown id, so the caller can't tell
    // that it exists.
    if (task?.workspace_id !== workspace_id) throw new StandInDataError("not_found", "没有这个任务。");
    return task;
  }
}

function isOver({ view }: DataTask): boolean {
  return DATA_TASK_TERMINAL_STATUSES.includes(view.status);
}

/**
 * Rounds down and stays between 0 and the cap: with a cap of 50, 12.7 gives 12, 80 gives 50 and -3
 * gives 0. What isn't a number, such as the text "12", counts as not asked and gives the default.
 */
function unitsOf({ max_items = MOST_ITEMS, default_items = max_items }: DataCapability, asked: unknown): number {
  const wanted = typeof asked === "number" ? Math.floor(asked) : default_items;
  return Math.max(0, Math.min(wanted, max_items));
}

/**
 * An input with a list of 3 and a list of 1 gives 3. No list at all gives `undefined`, which leads
 * to the default of the spec, while an empty list gives 0 units.
 */
function longestListIn(input: Record<string, unknown>): number | undefined {
  const lengths = Object.values(input).flatMap((value) => (Array.isArray(value) ? value.length : []));
  return lengths.length > 0 ? Math.max(...lengths) : undefined;
}

function sampleItems({ id, unit, label_zh }: DataCapability, count: number, input: Record<string, unknown>): object[] {
  return Array.from({ length: count }, (_, place) => ({
    id: `${id}:${place + 1}`,
    title: `示例${label_zh} ${place + 1}`,
    unit,
    ...(typeof input.query === "string" && { query: input.query }),
  }));
}

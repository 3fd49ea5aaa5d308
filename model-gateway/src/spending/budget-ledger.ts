import type { CallContext } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { BudgetPolicy } from "../policy.ts";

const RUNS_KEPT = 10_000;
const PERIOD_NAMES = { run: "这次运行", day: "今天", month: "这个月" };

export type BudgetPeriod = keyof typeof PERIOD_NAMES;

/** What a workspace has spent on `day` (YYYY-MM-DD, UTC) and in that day's month. */
export type Spent = { day: string; day_base: number; month_base: number };

export interface Reservation {
  readonly ctx: CallContext;
  readonly amount: number;
}

export interface BudgetScope {
  workspace_id: string;
  /** With it, the run's cap counts too. */
  run_id?: string;
  /** Without it, the cap that is nearest to its end. */
  period?: BudgetPeriod;
}

export interface BudgetView {
  period: BudgetPeriod;
  cap_base: number;
  used_base: number;
  /** Held by calls that are under way. */
  reserved_base: number;
  /** The cap is used up, and no call gets through. */
  frozen: boolean;
}

export interface LedgerHooks {
  /** Asked once for each workspace, before its first call. */
  spentBefore(workspace_id: string): Spent | undefined;
  onFrozen(cap: number, used: number, ctx: CallContext, period: BudgetPeriod): void;
  onRunExhausted(used: number, cap: number, ctx: CallContext): void;
}

/** A sum of costs, and the cap that has been reported for it. */
interface Tally {
  used: number;
  reportedCap?: number;
}

interface Account {
  date: string;
  day: Tally;
  month: Tally;
  runs: Map<string, Tally>;
  open: Set<Reservation>;
}

/** Holds calls within their caps. Each workspace is counted apart, also when several share the gateway. */
export class BudgetLedger {
  private readonly accounts = new Map<string, Account>();
  private readonly hooks: LedgerHooks;
  private policy: BudgetPolicy;

  constructor(policy: BudgetPolicy, hooks: LedgerHooks) {
    this.policy = policy;
    this.hooks = hooks;
  }

  setPolicy(policy: BudgetPolicy): void {
    this.policy = policy;
  }

  reserve({ ctx, at, amount, run_cap }: Reservation & { at: string; run_cap?: number }): Reservation {
    const account = this.accountOn(ctx.workspace_id, at);
    const full = this.viewsOf(account, ctx.run_id, run_cap).find(
      (view) => view.frozen || view.used_base + view.reserved_base + amount > view.cap_base,
    );
    if (full) throw this.refuse(account, full, ctx, amount);
    const reservation = { ctx, amount };
    account.open.add(reservation);
    return reservation;
  }

  /** Does nothing for a reservation that has ended. */
  release(reservation: Reservation): void {
    this.accounts.get(reservation.ctx.workspace_id)?.open.delete(reservation);
  }

  settle(reservation: Reservation, cost: number, at: string): Spent {
    this.release(reservation);
    return this.charge(reservation.ctx, cost, at);
  }

  /** Books what has been spent already, so no cap refuses it. */
  charge(ctx: CallContext, cost: number, at: string): Spent {
    const account = this.accountOn(ctx.workspace_id, at);
    for (const tally of [account.day, account.month, touchRun(account, ctx.run_id)]) tally.used += cost;
    return spentIn(account);
  }

  spent(workspace_id: string, at: string): Spent {
    return spentIn(this.accountOn(workspace_id, at));
  }

  /** Nothing when the scope has no cap. */
  view({ workspace_id, run_id, period }: BudgetScope, at: string): BudgetView | undefined {
    const shareUsed = (view: BudgetView): number => (view.frozen ? 1 : view.used_base / view.cap_base);
    return this.viewsOf(this.accountOn(workspace_id, at), run_id)
      .filter((view) => period === undefined || view.period === period)
      .sort((a, b) => shareUsed(b) - shareUsed(a))[0];
  }

  private viewsOf(account: Account, run_id: string | undefined, run_cap = Infinity): BudgetView[] {
    const { per_run = Infinity, per_day = Infinity, per_month = Infinity } = this.policy;
    const open = [...account.open];
    const views = [viewOf("month", per_month, account.month, open), viewOf("day", per_day, account.day, open)];
    if (run_id !== undefined) {
      const openInRun = open.filter(({ ctx }) => ctx.run_id === run_id);
      views.push(viewOf("run", Math.min(per_run, run_cap), account.runs.get(run_id) ?? { used: 0 }, openInRun));
    }
    return views.filter(({ cap_base }) => cap_base < Infinity);
  }

  /** Reports a cap once, however many calls run into it, and not while only reservations stand in the way. */
  private refuse(account: Account, view: BudgetView, ctx: CallContext, amount: number): GatewayError {
    const { period, cap_base, used_base } = view;
    const tally = period === "run" ? touchRun(account, ctx.run_id) : account[period];
    const isSpent = view.frozen || used_base + amount > cap_base;
    if (isSpent && tally.reportedCap !== cap_base) {
      tally.reportedCap = cap_base;
      if (period === "run") this.hooks.onRunExhausted(used_base, cap_base, ctx);
      else this.hooks.onFrozen(cap_base, used_base, ctx, period);
    }
    const figures = `上限 ${cap_base}，已用 ${Number(used_base.toPrecision(4))}`;
    const message = `${PERIOD_NAMES[period]}的模型预算不够了（${figures}）。可以在模型设置里调高上限。`;
    return new GatewayError("budget_exhausted", message, { ...view, amount_base: amount });
  }

  private accountOn(workspace_id: string, at: string): Account {
    const date = new Date(at).toISOString().slice(0, "YYYY-MM-DD".length);
    const account = this.accounts.getOrInsertComputed(workspace_id, () => {
      const { day = date, day_base = 0, month_base = 0 } = this.hooks.spentBefore(workspace_id) ?? {};
      return { date: day, day: { used: day_base }, month: { used: month_base }, runs: new Map(), open: new Set() };
    });
    if (account.date === date) return account;
    if (!date.startsWith(account.date.slice(0, "YYYY-MM".length))) account.month = { used: 0 };
    return Object.assign(account, { date, day: { used: 0 } });
  }
}

function viewOf(period: BudgetPeriod, cap_base: number, { used }: Tally, open: Reservation[]): BudgetView {
  const reserved_base = open.reduce((sum, { amount }) => sum + amount, 0);
  return { period, cap_base, used_base: used, reserved_base, frozen: used >= cap_base };
}

function spentIn({ date, day, month }: Account): Spent {
  return { day: date, day_base: day.used, month_base: month.used };
}

/** Makes the run the most recent one, and forgets the one that has been quiet longest. */
function touchRun({ runs }: Account, run_id: string): Tally {
  const tally = runs.get(run_id) ?? { used: 0 };
  runs.delete(run_id);
  runs.set(run_id, tally);
  const [oldest] = runs.keys();
  if (runs.size > RUNS_KEPT && oldest !== undefined) runs.delete(oldest);
  return tally;
}

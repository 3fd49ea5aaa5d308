/*
 * Works out what an edited amount on a card costs the budget of the day its change was staged.
 * assertAffordable refuses an edit that costs too much, and spendingOn derives the money and
 * reservation that the change is later stored with or compared to. Both date the reservation by
 * created_at, so a late edit still counts for the first day.
 */
import type { ApprovalItem, ChangeRecord, JsonValue, Money } from "@plenvaro/contracts";
import { hasText, recordOf } from "../cards/payload.ts";
import { termOf } from "../execution/execution-snapshot.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";
import { reservationFor } from "./budget.ts";
import { DAILY_SPEND_CAP } from "./mandate-check.ts";

/** The amount that the card says, edits included, and what it holds of the budget of the day on which it was staged. */
export function spendingOn(
  runtime: TxnRuntime,
  item: ApprovalItem,
  change: ChangeRecord,
): Pick<ChangeRecord, "money" | "reservation"> {
  const money = readMoney(termOf(item, "money"));
  // Without a new readable amount the stored reservation is kept as it stands.
  if (!money || isSameMoney(money, change.money)) return { money: change.money, reservation: change.reservation };
  return { money, reservation: reservationFor(runtime, { ...change, money }, change.created_at) };
}

/** Refuses an edit whose amount can't be read, or is raised past what is left of the day's budget. */
export function assertAffordable(runtime: TxnRuntime, change: ChangeRecord, edited: JsonValue): void {
  const stated = recordOf(edited)?.money;
  if (stated === undefined) return;
  const money = readMoney(stated);
  if (!money) throw new TxnError("invalid_input", "改后的金额读不出来：要有数字 amount 和 currency");
  const wanted = reservationFor(runtime, { ...change, money }, change.created_at);
  const { reservation, guardrail } = change;
  const staged = reservation?.counter === wanted?.counter ? reservation : undefined;
  const limit = guardrail.daily_spend_limit;
  // An amount no higher than the staged one passes, even when the day is already over its limit.
  if (!wanted || limit === undefined || wanted.amount <= (staged?.amount ?? 0)) return;
  const heldByThis = staged && !staged.released ? staged.amount : 0;
  // The total already includes this change's own hold, so that is taken out first. With a limit of
  // 100 and 90 held, 30 of it by this change, an edit to 40 gives 100 and passes; 45 gives 105 and
  // is refused.
  const total = runtime.store.heldAmount(wanted.counter) - heldByThis + wanted.amount;
  if (total <= limit) return;
  const message = `改后当天合计 ${total} ${money.currency}，超过上限 ${limit}。把金额改小，或者重新出一张卡。`;
  throw new TxnError("conflict", message, { caps_hit: [DAILY_SPEND_CAP] });
}

export function isSameMoney(a: Money | undefined, b: Money | undefined): boolean {
  return a?.amount === b?.amount && a?.currency === b?.currency;
}

function readMoney(value: JsonValue | undefined): Money | undefined {
  const { amount, currency } = recordOf(value) ?? {};
  return typeof amount === "number" && Number.isFinite(amount) && hasText(currency) ? { amount, currency } : undefined;
}

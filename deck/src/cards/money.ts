/*
 * Reads the amount a payload is about and writes it as text. A stated `money` wins if it has both
 * amount and currency; otherwise the amount comes from `after`, refund fields first.
 */
import type { Money } from "@plenvaro/contracts";
import { numberOf, recordOf } from "@plenvaro/contracts/lenient";
import { type Fields, firstText } from "./fields.ts";

export const FALLBACK_CURRENCY = "USD";

export function amountOf(payload: Fields): Money | undefined {
  const money = recordOf(payload.money);
  const [stated, currency] = [numberOf(money.amount), firstText(money.currency)];
  if (stated !== undefined && currency !== undefined) return { amount: stated, currency };
  const after = recordOf(payload.after);
  const amount = numberOf(after.refund_amount) ?? numberOf(after.refunded) ?? numberOf(after.amount);
  if (amount === undefined) return undefined;
  return { amount, currency: firstText(after.currency, payload.currency) ?? FALLBACK_CURRENCY };
}

/** "30 EUR", "12.50 USD", "0.125 KWD": with the code, since many currencies share a sign. */
export function moneyText({ amount, currency }: Money): string {
  // Four decimals, less at most two closing zeros: 12.5 becomes "12.5000", then "12.50", and 0.125
  // becomes "0.125".
  const digits = Number.isInteger(amount) ? String(amount) : amount.toFixed(4).replace(/0{1,2}$/, "");
  return `${digits} ${currency}`;
}

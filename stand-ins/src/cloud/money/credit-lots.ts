import { roundCredits } from "@plenvaro/contracts/cloud";

/** Credits that came together. */
export interface CreditLot {
  credits: number;
  granted_at: string;
  /** When what is left of them is lost. */
  expires_at?: string;
}

export interface Draw {
  lot: CreditLot;
  credits: number;
}

/** The lots that can be drawn on: what is lost first goes first, then the oldest. */
export function deductionOrder<Lot extends CreditLot>(lots: readonly Lot[], at: string): Lot[] {
  return lots
    .filter(({ credits, expires_at }) => credits > 0 && (expires_at === undefined || expires_at > at))
    .sort((a, b) => compare(a.expires_at ?? "~", b.expires_at ?? "~") || compare(a.granted_at, b.granted_at));
}

export function availableCredits(lots: readonly CreditLot[], at: string): number {
  return roundCredits(deductionOrder(lots, at).reduce((sum, { credits }) => sum + credits, 0));
}

/** The caller has seen that there are enough. */
export function drawCredits(lots: readonly CreditLot[], credits: number, at: string): Draw[] {
  let missing = credits;
  return deductionOrder(lots, at).flatMap((lot) => {
    const taken = Math.min(lot.credits, missing);
    missing = roundCredits(missing - taken);
    lot.credits = roundCredits(lot.credits - taken);
    return taken > 0 ? [{ lot, credits: taken }] : [];
  });
}

/** Puts back what wasn't spent after all, from the last draw on. */
export function returnCredits(draws: readonly Draw[], credits: number): void {
  let rest = credits;
  for (const { lot, credits: taken } of draws.toReversed()) {
    const returned = Math.min(taken, rest);
    rest = roundCredits(rest - returned);
    lot.credits = roundCredits(lot.credits + returned);
  }
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/*
 * Turns a stored setting into usable credit caps and words the Chinese messages shown when
 * spending on outside data stops. The clamp takes missing caps from the defaults and forces the
 * others into the bounds. The text functions compare nothing: the caller decides that a cap is
 * passed or credits are short, and hands in the amounts.
 */
import { numberOf, recordOf } from "../text/lenient.ts";
import { formatCredits } from "./credits.ts";

/** The most credits that a brand spends on outside data, in one action of an agent and in one day. */
export interface DataCreditCaps {
  per_action_credits: number;
  per_day_credits: number;
}

export const DEFAULT_DATA_CREDIT_CAPS: Readonly<DataCreditCaps> = { per_action_credits: 20, per_day_credits: 200 };

export const DATA_CREDIT_CAP_BOUNDS: Readonly<Record<keyof DataCreditCaps, { min: number; max: number }>> = {
  per_action_credits: { min: 0.1, max: 10_000 },
  per_day_credits: { min: 1, max: 100_000 },
};

const WHERE_TO_RAISE = "先停在这；要继续在设置里调（设置 → 账号与积分 → 第三方数据上限）";

/** The caps of a stored setting, each to one decimal and within its bounds. */
export function clampDataCreditCaps(raw: unknown): DataCreditCaps {
  const capOf = (key: keyof DataCreditCaps): number => {
    const given = numberOf(recordOf(raw)[key]);
    if (given === undefined) return DEFAULT_DATA_CREDIT_CAPS[key];
    const { min, max } = DATA_CREDIT_CAP_BOUNDS[key];
    // Rounding comes before the bounds, so a tiny cap can't end at zero: 0.04 rounds to 0 and is
    // then lifted to 0.1, while 12.34 becomes 12.3.
    return Math.min(max, Math.max(min, Math.round(given * 10) / 10));
  };
  return { per_action_credits: capOf("per_action_credits"), per_day_credits: capOf("per_day_credits") };
}

export function dataActionCapText(estimate: number, cap: number): string {
  return `这一步约 ${formatCredits(estimate)} 积分，要超过单次上限 ${formatCredits(cap)} 积分，${WHERE_TO_RAISE}。`;
}

export function dataDayCapText(spent: number, estimate: number, cap: number): string {
  const amounts = `今天第三方数据已经用了 ${formatCredits(spent)} 积分，这一步约 ${formatCredits(estimate)} 积分`;
  return `${amounts}，要超过单日上限 ${formatCredits(cap)} 积分，${WHERE_TO_RAISE}，或者明天再来。`;
}

export function dataInsufficientText(estimate?: number): string {
  // Without a positive estimate the bracket with the cost is left out, so no "0 credits" appears.
  const credits = numberOf(estimate) ?? 0;
  const cost = credits > 0 ? `（这一步约 ${formatCredits(credits)} 积分）` : "";
  return `积分不够了${cost}，这一步没做、没有扣积分。去「设置 → 账号与积分」充值后再试。`;
}

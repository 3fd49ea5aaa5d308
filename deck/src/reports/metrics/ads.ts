/*
 * Turns the daily rows of the ad accounts into metrics. Each parsed date is shifted back by the
 * brand's offset, which dayIndex adds again, so a row stays on the day it names. ofDays picks the
 * days of a window and hands them to one of the figure functions, which know nothing of contexts
 * or windows.
 */
import { adsCurrency } from "../../blocks/queries/ads.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import type { AdsDay } from "../../blocks/sections/ads.ts";
import type { TimeWindow } from "../../blocks/windows.ts";
import { dayIndex } from "../day-index.ts";
import { percentOf, ratioOf, sumOf, sumOfReported } from "../report-values.ts";
import { metricsOf } from "./metric.ts";

/** Their dates are the brand's own. */
export const adsDaysWithin = dayIndex(
  ({ ads }) => ads?.daily,
  ({ date }, { tz_offset_minutes }) => Date.parse(date) - tz_offset_minutes * 60_000,
);

export const spendOf = (days: readonly AdsDay[]) => sumOf(days, ({ spend }) => spend);
export const revenueOf = (days: readonly AdsDay[]) => sumOfReported(days, ({ revenue }) => revenue);

/** Over the days that report revenue, so that both sides cover the same days. */
export function roasOf(days: readonly AdsDay[]): number | undefined {
  // With 100 spent for 300 in revenue on one day, and 50 spent on a day without a revenue figure,
  // the ratio is taken from 300 and 100, not from 300 and 150.
  const reported = days.filter(({ revenue }) => revenue !== undefined);
  return ratioOf(revenueOf(reported) ?? 0, spendOf(reported));
}

function clickRateOf(days: readonly AdsDay[]): number | undefined {
  // A day needs both counts: clicks without impressions would raise the rate, and impressions
  // without clicks would lower it.
  const reported = days.filter(({ clicks, impressions }) => clicks !== undefined && impressions !== undefined);
  return percentOf(
    sumOf(reported, ({ clicks }) => clicks),
    sumOf(reported, ({ impressions }) => impressions),
  );
}

/** Accounts that report no days have spent an unknown amount, not nothing. */
function ofDays(figure: (days: readonly AdsDay[]) => number | undefined) {
  // dayIndex reads a missing list as an empty one, so it has to be caught here first. An empty
  // list is truthy and still goes to `figure`.
  return (context: QueryContext, window: TimeWindow) => context.ads?.daily && figure(adsDaysWithin(context, window));
}

export const ADS_METRICS = metricsOf("ads", {
  ad_spend: { label: "广告花费", format: "currency", currency: adsCurrency, valueIn: ofDays(spendOf) },
  ad_revenue: { label: "平台报的广告收入", format: "currency", currency: adsCurrency, valueIn: ofDays(revenueOf) },
  roas: { label: "ROAS", format: "decimal", valueIn: ofDays(roasOf) },
  ad_click_rate: { label: "广告点击率", format: "percent", valueIn: ofDays(clickRateOf) },
});

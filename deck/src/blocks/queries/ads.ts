/*
 * Defines the advertising queries, which turn the ads section of the context into scalars, tables
 * and a series. There are two families: one set per platform, fixed to that platform's rows, and a
 * shared set under the source "ads", whose daily figures, fatigue and landing rows are narrowed by
 * the reader's role. Daily figures become dated points first and are then summed over the windows
 * of the chosen range. A section that is absent gives empty rows rather than an error.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import { type Point, quotientFrom, ratioFrom, scalar, scalarFrom, sum } from "../figures.ts";
import { numberColumn, type TablePayload, textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import { ADS_PLATFORMS, type AdsPlatform } from "../sections/ads.ts";
import { breakEvenCells, breakEvenFooter } from "./break-even.ts";
import { dailySeries, MAX_ROWS, pathCell, query, type QueryDef } from "./query.ts";
import { BREAK_EVEN_FIELD_ZH, FATIGUE_SIGNAL_ZH, LANDING_VERDICT_ZH, word } from "./words.ts";

type DailyFigure = "spend" | "revenue" | "impressions" | "clicks";

/**
 * Returns a new array in every case, so callers may sort the result without disturbing the
 * context.
 */
function ofPlatform<T extends { platform: AdsPlatform }>(rows: readonly T[] | undefined, platform: AdsPlatform): T[] {
  return (rows ?? []).filter((row) => row.platform === platform);
}

/** The role of one platform sees that platform's rows; any other role sees all. */
function ofRole<T extends { platform: AdsPlatform }>(
  rows: readonly T[] | undefined,
  { role_id }: QueryContext,
): readonly T[] {
  const platform = ADS_PLATFORMS.find((id) => baseRoleId(role_id) === `ads.${id}`);
  return platform ? ofPlatform(rows, platform) : (rows ?? []);
}

export function adsCurrency({ ads, base_currency }: QueryContext): string {
  return ads?.currency ?? base_currency;
}

/** Of the days that report `reported`, so that both sides of a ratio cover the same days. Dated at local midnight. */
function daily(ctx: QueryContext, figure: DailyFigure, reported = figure): Point[] {
  // A date without a time is parsed as midnight UTC. At an offset of 480 minutes, subtracting
  // 28,800,000 ms gives 16:00 UTC on the day before, which is midnight local time. Without this,
  // days at the edge of a window could be counted in the wrong one.
  const offset = ctx.tz_offset_minutes * 60_000;
  return ofRole(ctx.ads?.daily, ctx)
    .filter((day) => day[reported] !== undefined)
    .map((day) => ({ at: Date.parse(day.date) - offset, value: day[figure] ?? 0 }));
}

/** Another platform's connection makes "ads" connected too, and not every report holds every figure. */
function needing(figure: DailyFigure, definition: QueryDef): QueryDef {
  // Goes through `daily`, so the role counts as well: for the role of one platform, figures from
  // another platform don't make the query available. A reported 0 does, since only undefined is
  // left out.
  return { ...definition, available: (ctx) => daily(ctx, figure).length > 0 };
}

function campaignTable(ctx: QueryContext, platform: AdsPlatform): TablePayload {
  // Highest spend first, before the cut to MAX_ROWS, so that the largest campaigns are the ones
  // kept. A campaign without metrics sorts as if it had spent 0, but its cell stays empty, because
  // its spend is unknown.
  const campaigns = ofPlatform(ctx.ads?.campaigns, platform)
    .filter(({ status }) => status === "active")
    .sort((a, b) => (b.metrics?.spend ?? 0) - (a.metrics?.spend ?? 0));
  return {
    columns: [
      textColumn("name", "广告系列"),
      numberColumn("daily_budget", "日预算", "money"),
      numberColumn("spend", "今天花了", "money"),
      numberColumn("roas", "ROAS", "ratio"),
      numberColumn("break_even", "盈亏线", "ratio"),
      textColumn("below_break_even", "提示"),
    ],
    rows: campaigns.slice(0, MAX_ROWS).map(({ name, daily_budget, metrics }) => ({
      name,
      daily_budget: daily_budget ?? "",
      spend: metrics?.spend ?? "",
      roas: metrics?.roas ?? "",
      ...breakEvenCells(metrics?.roas, ctx),
      currency: adsCurrency(ctx),
    })),
    ...breakEvenFooter(ctx),
  };
}

/**
 * Missing values become the empty text, while a count of 0 stays 0: "no events" and "not reported"
 * remain distinct.
 */
function pixelTable({ ads }: QueryContext, platform: AdsPlatform): TablePayload {
  return {
    columns: [
      textColumn("event_name", "事件"),
      textColumn("status", "状态"),
      numberColumn("count_24h", "近 24 小时", "count"),
      textColumn("last_fired_at", "上次收到"),
      textColumn("note", "平台怎么说"),
    ],
    rows: ofPlatform(ads?.pixels, platform).map(({ event_name, status, count_24h, last_fired_at = "", note = "" }) => ({
      event_name,
      status,
      count_24h: count_24h ?? "",
      last_fired_at,
      note,
    })),
  };
}

function platformQueries(platform: AdsPlatform): QueryDef[] {
  const source = `ads_${platform}` as const;
  return [
    query(`ads.conversions.${platform}`, source, "scalar", ({ ads }) => {
      // Campaigns that report no conversions drop out instead of adding a 0: counts of 3, none and
      // 5 give [3, 5] and a total of 8. The previous value is passed as 0, so the scalar has no
      // `delta_pct`.
      const counts = ofPlatform(ads?.campaigns, platform).flatMap(({ metrics }) => metrics?.conversions ?? []);
      return scalar(sum(counts), 0, counts);
    }),
    query(`ads.campaigns.${platform}`, source, "table", (ctx) => campaignTable(ctx, platform)),
    query(`ads.pixel_health.${platform}`, source, "table", (ctx) => pixelTable(ctx, platform)),
  ];
}

/**
 * Ratios divide the sums of a window instead of averaging daily ratios, and take both sides from
 * the same days. Say one day has spend 100 and revenue 300, and the next has spend 50 with no
 * revenue reported. The second day is left out of the spend too, so ROAS is 300 / 100 = 3;
 * counting it would give 2. Click-through rate does the same with the days that report
 * impressions.
 */
export const ADS_QUERIES: readonly QueryDef[] = [
  ...ADS_PLATFORMS.flatMap(platformQueries),
  needing(
    "spend",
    query("ads.spend", "ads", "scalar", (ctx, windows) => scalarFrom(daily(ctx, "spend"), windows, adsCurrency(ctx))),
  ),
  needing(
    "revenue",
    query("ads.roas", "ads", "scalar", (ctx, windows) =>
      quotientFrom(daily(ctx, "revenue"), daily(ctx, "spend", "revenue"), windows),
    ),
  ),
  needing(
    "impressions",
    query("ads.ctr", "ads", "scalar", (ctx, windows) =>
      ratioFrom(daily(ctx, "clicks", "impressions"), daily(ctx, "impressions"), windows),
    ),
  ),
  needing(
    "spend",
    query("ads.trend", "ads", "series", (ctx, windows) => ({
      ...dailySeries(ctx, windows, [{ key: "spend", label: "花费", points: daily(ctx, "spend") }]),
      currency: adsCurrency(ctx),
    })),
  ),
  query("ads.break_even", "ads", "table", (ctx) => ({
    columns: [textColumn("field", "按什么算的"), numberColumn("value", "数值")],
    rows: Object.entries(ctx.ads?.break_even_calc?.inputs ?? {}).map(([field, value]) => ({
      field: word(BREAK_EVEN_FIELD_ZH, field),
      value,
    })),
    ...breakEvenFooter(ctx),
  })),
  query("ads.fatigue", "ads", "table", (ctx) => ({
    columns: [textColumn("name", "素材"), textColumn("signals", "迹象")],
    rows: ofRole(ctx.ads?.fatigue, ctx)
      .slice(0, MAX_ROWS)
      .map(({ name, signals }) => ({
        name,
        signals: signals.map((signal) => word(FATIGUE_SIGNAL_ZH, signal)).join("、"),
      })),
  })),
  query("ads.landing", "ads", "table", (ctx) => ({
    columns: [textColumn("claim", "广告里说的"), textColumn("page", "落地页"), textColumn("verdict", "对得上吗")],
    rows: ofRole(ctx.ads?.landing, ctx)
      .slice(0, MAX_ROWS)
      .map(({ claim, url, verdict }) => ({
        claim,
        page: pathCell(url),
        url,
        verdict: word(LANDING_VERDICT_ZH, verdict),
      })),
  })),
];

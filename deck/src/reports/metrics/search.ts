/*
 * Reads search and analytics figures that can't be cut into report windows, so each metric uses
 * `latest`. Two factories wrap a plain figure function and decide first whether there is data to
 * give it. Search terms have no period before, while analytics totals may bring one along.
 */
import type { QueryContext } from "../../blocks/query-context.ts";
import type { Ga4Totals, GscRow } from "../../blocks/sections/search.ts";
import { percentOf, ratioOf, sumOf } from "../report-values.ts";
import { metricsOf, type Reading } from "./metric.ts";

function ofSearchTerms(figure: (terms: readonly GscRow[]) => number | undefined) {
  return ({ search }: QueryContext): Reading => {
    // Until a choice is made under `needs_pick`, the value is unknown, not 0.
    if (search?.gsc === undefined || search.gsc.needs_pick) return { value: undefined };
    const { queries, note } = search.gsc;
    // A note counts as a failure only when no rows came with it. Rows with a note are still
    // summed, and an empty list without a note is a real result.
    const hasFailed = note !== undefined && queries.length === 0;
    return { value: hasFailed ? undefined : figure(queries) };
  };
}

function ofAnalytics(figure: (totals: Ga4Totals) => number | undefined) {
  return ({ search }: QueryContext): Reading => {
    const { current, previous } = search?.ga4 ?? {};
    // `current` and `previous` are checked apart, so a missing earlier period leaves the present
    // value intact.
    return { value: current && figure(current), previous: previous && figure(previous) };
  };
}

/**
 * Also the weight of the average position: a term at position 2 with 900 impressions and one at 10
 * with 100 give 2800 / 1000 = 2.8, where a plain average would give 6.
 */
const impressionsOf = (terms: readonly GscRow[]) => sumOf(terms, ({ impressions }) => impressions);

/** Both tools report a period of their own, which the labels say. */
export const SEARCH_METRICS = [
  ...metricsOf("gsc", {
    search_clicks: {
      label: "最近一段的搜索点击",
      format: "count",
      latest: ofSearchTerms((terms) => sumOf(terms, ({ clicks }) => clicks)),
    },
    search_impressions: { label: "最近一段的搜索展示", format: "count", latest: ofSearchTerms(impressionsOf) },
    search_position: {
      label: "最近一段的平均排名",
      format: "position",
      latest: ofSearchTerms((terms) =>
        ratioOf(
          sumOf(terms, ({ position, impressions }) => position * impressions),
          impressionsOf(terms),
        ),
      ),
    },
  }),
  ...metricsOf("ga4", {
    visits: { label: "最近一段的访问", format: "count", latest: ofAnalytics(({ sessions }) => sessions) },
    conversion_rate: {
      label: "最近一段的转化率",
      format: "percent",
      latest: ofAnalytics(({ purchases, sessions }) => percentOf(purchases, sessions)),
    },
  }),
];

/*
 * Maps dataset ids to a title, a block kind, a data source and the function that computes them.
 * Specs hold just the id with its kind and title, made by `blockOfDataset`; when a report is
 * computed, the id is looked up in `DATASET_BY_ID` and its `compute` is run.
 */
import type { DataSourceId } from "../../blocks/data-sources.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import type { BlockResult, DatasetPayload } from "../block-result.ts";
import type { DatasetBlock } from "../report-spec.ts";
import type { ReportWindows } from "../report-windows.ts";
import { decisionSplit } from "./decision-split.ts";
import { fromQueryFunnel, fromQueryTable } from "./from-query.ts";
import { mentionVenues, prReplies } from "./pr.ts";
import { adPlatforms, searchTerms, topPosts } from "./reach.ts";
import { newAgainstReturning, orderChannels, ordersByWeek } from "./shop.ts";

export interface Dataset {
  title: string;
  kind: DatasetBlock["kind"];
  source: DataSourceId;
  /** As for a metric. */
  lifetime?: true;
  /**
   * Called once the report has found `source` connected. Finding no data is a result to return,
   * not an error to throw.
   */
  compute: (context: QueryContext, windows: ReportWindows) => BlockResult<DatasetPayload>;
}

/** A desk keeps to the channel of its role. A report is about the whole position, as its metrics are. */
function acrossChannels(context: QueryContext): QueryContext {
  // Changes a copy, so other blocks computed from the same context keep the caller's role.
  return { ...context, role_id: "common.member" };
}

/**
 * `satisfies` checks each entry but keeps the literal keys, from which `blockOfDataset` takes its
 * permitted names.
 */
const DATASETS = {
  order_channels: { title: "订单从哪来", kind: "bars", source: "shop", compute: orderChannels },
  new_vs_returning: {
    title: "新客和老客",
    kind: "split",
    source: "shop",
    lifetime: true,
    compute: newAgainstReturning,
  },
  orders_by_week: { title: "每周的订单", kind: "bars", source: "shop", compute: ordersByWeek },
  search_terms: { title: "带来点击的搜索词", kind: "table", source: "gsc", compute: searchTerms },
  decision_split: { title: "事情是怎么处理的", kind: "split", source: "approvals", compute: decisionSplit },
  mention_venues: { title: "在哪被提到", kind: "bars", source: "pr", compute: mentionVenues },
  pr_replies: { title: "我们回的帖", kind: "table", source: "pr", compute: prReplies },
  ad_platforms: { title: "各平台的花费和回报", kind: "table", source: "ads", compute: adPlatforms },
  top_posts: { title: "曝光最多的帖子", kind: "table", source: "social", compute: topPosts },
  kol_funnel: {
    title: "合作走到哪一步",
    kind: "funnel",
    source: "kol",
    // The report's windows are not passed on: `fromQueryFunnel` runs the query with its own fixed
    // range.
    compute: (context) => fromQueryFunnel("kol.funnel", acrossChannels(context)),
  },
  kol_attribution: {
    title: "每位红人带来多少",
    kind: "table",
    source: "kol",
    compute: (context) => fromQueryTable("kol.attribution", acrossChannels(context)),
  },
} satisfies Record<string, Dataset>;

/** Pinned reports name these ids, so an id is never renamed. */
export const DATASET_BY_ID: ReadonlyMap<string, Dataset> = new Map(Object.entries(DATASETS));

/**
 * The block's id is the dataset's key, so placing one dataset twice in a report would repeat an
 * id.
 */
export function blockOfDataset(dataset: keyof typeof DATASETS): DatasetBlock {
  const { kind, title } = DATASETS[dataset];
  return { id: dataset, kind, title, dataset };
}

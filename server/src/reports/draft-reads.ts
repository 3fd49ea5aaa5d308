/*
 * Ties each kind of read in a report recipe to its data source and to a sentence that tells the
 * user of it. One table holds both, so what is loaded and what is told stay in step. sourcesReadBy
 * serves before the query context is built, readsOf once it is filled.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/text";
import { DAY, isConnected, type DataSourceId, type QueryContext } from "@plenvaro/deck/blocks";
import type { RecipeRead, ReportRecipe } from "@plenvaro/deck/reports";

interface Read {
  source: DataSourceId;
  tell(context: QueryContext, days: number): string;
}

/**
 * The Record type makes the compiler demand an entry for each kind of read.
 */
const READS: Record<RecipeRead, Read> = {
  orders: {
    source: "shop",
    tell({ now, orders = [] }, days) {
      const count = orders.filter(({ created_at }) => isRecent(created_at, now, days)).length;
      return `读了店铺后台近 ${days} 天的 ${count.toLocaleString("en-US")} 笔订单`;
    },
  },
  campaigns: {
    source: "approvals",
    tell({ now, approvals }, days) {
      // The context also holds the range before, for the comparison.
      const sent = approvals.filter((card) => isSentCampaign(card) && isRecent(card.updated_at, now, days));
      return `读了工作队列里这段时间发出去的 ${sent.length} 次邮件活动`;
    },
  },
  gsc: { source: "gsc", tell: () => "读了 Search Console 最近一段的搜索词" },
  ga4: { source: "ga4", tell: () => "读了 GA4 最近一段的汇总" },
  mentions: { source: "pr", tell: ({ pr }) => `读了 ${pr?.mentions.length ?? 0} 条品牌提及` },
  drafts: { source: "approvals", tell: () => "读了工作队列里的回信与退款" },
};

function isRecent(at: string, now: string, days: number): boolean {
  // With 7 days, a time exactly 7 days back still counts. A date that can't be parsed gives NaN,
  // and the comparison is false.
  return Date.parse(at) >= Date.parse(now) - days * DAY;
}

function isSentCampaign({ state, payload }: ApprovalItem): boolean {
  const { kind } = recordOf(payload);
  // Part of the kind is enough, so "email_campaign" matches.
  return state === "applied" && typeof kind === "string" && /email|campaign|newsletter/.test(kind);
}

export function sourcesReadBy({ reads }: ReportRecipe): DataSourceId[] {
  // Two reads of one source give it twice, so a caller that needs each source once must remove
  // repeats.
  return reads.map((read) => READS[read].source);
}

/** What a draft was made from, one sentence each. It doesn't claim to have read a source that isn't connected. */
export function readsOf({ reads }: ReportRecipe, context: QueryContext, days: number): string[] {
  return reads
    .map((read) => READS[read])
    .filter(({ source }) => isConnected(context, source))
    .map((read) => read.tell(context, days));
}

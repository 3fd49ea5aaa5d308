/*
 * Declares the built-in reports in a short form and expands them once, at module load, into full
 * specs. The expansion puts a KPI block ahead of the charts, takes the first metric as headline,
 * joins duties and guests into `compute_roles`, and gives each report the same origin, refresh and
 * range. The dataset table must be initialised before this module runs, since the entries call
 * `blockOfDataset` while they are built. Recipes later look the results up by position.
 */
import { blockOfDataset } from "../datasets/dataset-table.ts";
import type { ReportBlock, ReportSpec, TrendBlock } from "../report-spec.ts";

/**
 * Leaves out what the expansion derives, so an entry can't disagree with its own headline or
 * roles. `guests` ends up in `compute_roles` alone, while `duties` stays on the spec as well.
 */
interface BuiltIn extends Pick<ReportSpec, "id" | "title" | "position" | "duties"> {
  /** The roles that can compute it besides its duties. */
  guests?: readonly string[];
  /** The first is the headline. */
  metrics: readonly [string, ...string[]];
  /**
   * Kept in this order after the KPI block, whose id `kpis` is thereby taken.
   */
  charts: readonly ReportBlock[];
}

/**
 * Each name becomes a duty of the social report, so "x" gives "social.x". Adding one also widens
 * the roles that may compute that report.
 */
const SOCIAL_CHANNELS = [
  "instagram",
  "facebook",
  "tiktok",
  "youtube",
  "x",
  "threads",
  "linkedin",
  "facebook_group",
  "reddit",
  "discord",
  "telegram_group",
  "whatsapp",
];

/**
 * The id comes from the metric, so "sales" gives "sales-trend", and two trends of one metric in
 * the same report would share an id. The metric is a plain string: the compiler won't catch a
 * misspelt key.
 */
export function trendOf(metric: string, title: string): TrendBlock {
  return { id: `${metric}-trend`, kind: "trend", title, wide: true, metric };
}

/**
 * For `shop-sales` the expansion gives the roles "dtc.store" and "common.owner", the headline
 * "sales", and the blocks `kpis`, `sales-trend`, `order_channels` and `new_vs_returning`.
 * Reordering `metrics` can change the headline. A position may have several entries, as "site"
 * does.
 */
const BUILT_IN: readonly BuiltIn[] = [
  {
    id: "shop-sales",
    title: "店铺销售",
    position: "site",
    duties: ["dtc.store"],
    guests: ["common.owner"],
    metrics: ["sales", "orders", "order_value", "refund_rate"],
    charts: [trendOf("sales", "每天的销售额"), blockOfDataset("order_channels"), blockOfDataset("new_vs_returning")],
  },
  {
    id: "search-traffic",
    title: "搜索流量",
    position: "site",
    duties: ["dtc.seo"],
    metrics: ["search_clicks", "search_impressions", "search_position", "visits"],
    charts: [blockOfDataset("search_terms")],
  },
  {
    id: "support-load",
    title: "客服工作量",
    position: "customer-care",
    duties: ["dtc.support", "dtc.live-chat", "dtc.community-support"],
    metrics: ["replies_drafted", "replies_sent", "decision_wait", "refunds_paid"],
    charts: [trendOf("replies_drafted", "每天起草的回信"), blockOfDataset("decision_split")],
  },
  {
    id: "ad-returns",
    title: "广告花费与回报",
    position: "ads",
    duties: ["ads.google", "ads.meta", "ads.tiktok", "ads.x"],
    metrics: ["ad_spend", "ad_revenue", "roas", "ad_click_rate"],
    charts: [trendOf("ad_spend", "每天的广告花费"), blockOfDataset("ad_platforms")],
  },
  {
    id: "social-reach",
    title: "社媒表现",
    position: "social",
    duties: SOCIAL_CHANNELS.map((channel) => `social.${channel}`),
    metrics: ["social_impressions", "social_posts", "social_engagement", "new_followers"],
    charts: [trendOf("social_impressions", "每天发的帖子带来的曝光"), blockOfDataset("top_posts")],
  },
  {
    id: "kol-results",
    title: "红人合作成效",
    position: "kol-marketing",
    duties: ["kol.youtube", "kol.instagram", "kol.tiktok", "kol.facebook", "kol.x"],
    metrics: ["kol_orders", "kol_clicks"],
    charts: [blockOfDataset("kol_funnel"), blockOfDataset("kol_attribution")],
  },
  {
    id: "brand-mentions",
    title: "品牌声量",
    position: "pr",
    duties: ["pr.monitoring", "pr.press", "pr.reddit"],
    metrics: ["mentions", "negative_mentions", "own_posts"],
    charts: [trendOf("mentions", "每天的品牌提及"), blockOfDataset("mention_venues"), blockOfDataset("pr_replies")],
  },
  {
    id: "design-output",
    title: "设计交付",
    position: "design",
    duties: ["design.dtc"],
    metrics: ["designs_delivered", "designs_open", "design_turnaround"],
    charts: [trendOf("designs_delivered", "每天交付的设计"), blockOfDataset("decision_split")],
  },
  {
    id: "amazon-changes",
    title: "亚马逊改动的处理",
    position: "amazon",
    duties: ["amz.store"],
    metrics: ["cards_decided", "auto_rate", "decision_wait"],
    charts: [trendOf("cards_decided", "每天处理完的事"), blockOfDataset("decision_split")],
  },
  {
    id: "b2b-follow-up",
    title: "客户跟进",
    position: "b2b",
    duties: ["b2b.sales"],
    metrics: ["cards_decided", "replies_drafted", "replies_sent", "decision_wait"],
    charts: [trendOf("cards_decided", "每天处理完的事"), blockOfDataset("decision_split")],
  },
  {
    id: "business-overview",
    title: "经营概览",
    position: "owner",
    duties: ["common.owner"],
    metrics: ["sales", "new_customers", "repeat_rate", "cards_decided"],
    charts: [trendOf("sales", "每天的销售额"), blockOfDataset("orders_by_week"), blockOfDataset("decision_split")],
  },
];

/** The reports that a position has from the start. */
export const DEFAULT_REPORTS: readonly ReportSpec[] = BUILT_IN.map(({ guests = [], metrics, charts, ...report }) => ({
  ...report,
  compute_roles: [...report.duties, ...guests],
  headline: metrics[0],
  blocks: [{ id: "kpis", kind: "kpis", metrics }, ...charts],
  origin: "default",
  refresh: "daily",
  default_range: "30d",
}));

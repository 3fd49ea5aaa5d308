/*
 * Lists the blocks that each kind of position sees. Blocks used in several views are built once as
 * constants and spread into the lists, so a change to one shows up in all of them. The lists are
 * built while the module loads, and each block looks up its query for the source, so the registry
 * has to be ready by then. Only the ads view is a function, because its platform is part of some
 * query names.
 */
import type { AdsPlatform } from "../sections/ads.ts";
import { block, type BlockDef, stats } from "./block.ts";

/** What the card queue shows of its own history. Every view ends with these. */
export const QUEUE_BLOCKS: readonly BlockDef[] = [
  ...stats("approvals.decided", "approvals.as_proposed_rate"),
  block("timeline", "records.timeline", "处理记录", "full"),
];

/**
 * The lane completes the query's name, which also becomes the block's id: "store" gives
 * "changes.pending_store". A new lane therefore needs a query of that name.
 */
function pendingChanges(lane: string): BlockDef {
  return block("table", `changes.pending_${lane}`, "等着批的改动", "full");
}

/**
 * Each stat is a quarter wide, so these four fill one row above the full-width chart.
 */
const SALES = [
  ...stats("sales.total", "orders.count", "orders.average_value", "orders.refund_rate"),
  block("line_chart", "sales.trend", "每天的销售额", "full"),
];
const TRAFFIC = stats("ga4.users", "ga4.sessions", "ga4.conversion_rate");
/**
 * With no width given, a block takes half the page. This one and the next make up a row where they
 * stand together.
 */
const RECENT_ORDERS = block("table", "orders.recent", "最近的订单");
const UNSHIPPED_ORDERS = block("table", "orders.unshipped", "付了款还没发货");
const BAD_REVIEWS = block("table", "reviews.bad", "最近的差评");
const SITE_HEALTH = [block("table", "site.tech_issues", "技术问题"), block("table", "site.drift", "页面变动")];
/**
 * Also the base of an entry in KOL_LEGACY_BLOCKS, which copies it under another id; a change here
 * reaches that copy too.
 */
const KOL_FUNNEL = block("funnel", "kol.funnel", "合作漏斗");
const KOL_ATTRIBUTION = block("table", "kol.attribution", "追踪链接带来的订单", "full");
const KOL_RETRO = block("table", "kol.retro", "合作复盘");
const MENTIONS = [...stats("pr.mention_count", "pr.negative_share"), block("table", "pr.mentions", "最新提及", "full")];
const EXTERNAL_POSTS = block("table", "pr.external_posts", "我们发在外面的帖子", "full");

export const SHOP_BLOCKS: readonly BlockDef[] = [
  ...SALES,
  RECENT_ORDERS,
  UNSHIPPED_ORDERS,
  ...TRAFFIC,
  ...stats("email_marketing.click_rate"),
  BAD_REVIEWS,
  ...stats("approvals.pending_changes"),
  pendingChanges("store"),
];

/**
 * Shows how many changes are pending but, unlike most views below, no table of them, since such a
 * table belongs to a single lane.
 */
export const OWNER_BLOCKS: readonly BlockDef[] = [
  ...SALES,
  ...TRAFFIC,
  ...stats("ads.spend", "ads.roas", "social.posts", "social.impressions"),
  KOL_FUNNEL,
  KOL_ATTRIBUTION,
  ...stats("pr.mention_count", "pr.negative_share", "approvals.pending_changes"),
];

/**
 * A shorter form of the support view: it leaves out refunds, unshipped orders, parcels, reviews
 * and the table of pending changes.
 */
export const COMMUNITY_SUPPORT_BLOCKS: readonly BlockDef[] = [
  ...stats("approvals.pending_replies"),
  RECENT_ORDERS,
  ...stats("csat.rate"),
];

export const SUPPORT_BLOCKS: readonly BlockDef[] = [
  ...stats("approvals.pending_replies", "refunds.paid"),
  pendingChanges("after_sales"),
  ...stats("orders.count", "orders.refund_rate"),
  RECENT_ORDERS,
  UNSHIPPED_ORDERS,
  block("table", "tracking.problems", "物流异常"),
  ...stats("csat.rate"),
  BAD_REVIEWS,
];

export const SEO_BLOCKS: readonly BlockDef[] = [
  block("table", "seo.picks", "值得动手的词", "full"),
  block("table", "gsc.queries", "查询词"),
  block("table", "gsc.pages", "落地页"),
  ...TRAFFIC,
  block("table", "seo.page_revenue", "按页收入", "full"),
  ...SITE_HEALTH,
];

export const SITE_BLOCKS: readonly BlockDef[] = [
  ...SITE_HEALTH,
  ...TRAFFIC,
  ...stats("approvals.pending_changes"),
  pendingChanges("site"),
];

/**
 * The platform goes into three names: for "meta" they are "ads.conversions.meta",
 * "ads.campaigns.meta" and "ads.pixel_health.meta". Every platform in ADS_PLATFORMS needs that
 * tile and those two queries. The other names are the same for all platforms.
 */
export function adsBlocks(platform: AdsPlatform): BlockDef[] {
  return [
    ...stats("ads.spend", "ads.roas", "ads.ctr"),
    block("line_chart", "ads.trend", "每天的花费"),
    block("table", "ads.break_even", "盈亏线"),
    block("table", "ads.fatigue", "该换的素材"),
    block("table", "ads.landing", "落地页核对"),
    ...stats(`ads.conversions.${platform}`),
    block("table", `ads.campaigns.${platform}`, "在投的广告系列", "full"),
    block("table", `ads.pixel_health.${platform}`, "像素健康", "full"),
    ...stats("sales.total", "orders.count"),
    pendingChanges("ads"),
  ];
}

/**
 * No channel appears in these names. The queries narrow the posts by the role in the context, so
 * one list serves every channel.
 */
export const SOCIAL_BLOCKS: readonly BlockDef[] = [
  ...stats("social.posts", "social.impressions", "social.new_followers"),
  block("table", "social.performance", "近 30 天表现"),
  block("table", "social.scheduled", "排好的帖子"),
  ...stats("approvals.pending_replies"),
  pendingChanges("social"),
];

export const KOL_BLOCKS: readonly BlockDef[] = [
  KOL_FUNNEL,
  KOL_RETRO,
  KOL_ATTRIBUTION,
  ...stats("approvals.pending_replies", "approvals.pending_changes"),
  pendingChanges("kol"),
];

/** Other ids of the creator blocks. No view shows them, but a client that asks for one is answered. */
export const KOL_LEGACY_BLOCKS: readonly BlockDef[] = [
  { ...KOL_FUNNEL, id: "kol.pipeline" },
  { ...KOL_RETRO, id: "kol.roi" },
];

export const PRESS_BLOCKS: readonly BlockDef[] = [
  ...MENTIONS,
  ...stats("approvals.pending_changes"),
  pendingChanges("pr"),
];
/**
 * The very same array as MENTIONS, not a copy, so whatever is added there appears here as well.
 */
export const MONITORING_BLOCKS: readonly BlockDef[] = MENTIONS;
export const FORUM_BLOCKS: readonly BlockDef[] = [EXTERNAL_POSTS, ...MENTIONS, ...stats("approvals.pending_replies")];

export const DESIGN_BLOCKS: readonly BlockDef[] = [
  ...stats("design.delivered"),
  block("table", "design.open_requests", "手上的需求", "full"),
  ...stats("approvals.pending_changes"),
  pendingChanges("design"),
];

/**
 * The count's name has no lane in it, while the table beside it is tied to "amazon".
 */
export const AMAZON_BLOCKS: readonly BlockDef[] = [...stats("approvals.pending_changes"), pendingChanges("amazon")];

export const B2B_BLOCKS: readonly BlockDef[] = [
  ...stats("approvals.pending_replies", "approvals.pending_changes"),
  pendingChanges("b2b"),
];

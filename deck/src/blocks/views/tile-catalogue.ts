/*
 * Holds a fixed list of tiles, which pair a scalar query with a label and a number format, and
 * finds one by its id. The list is filled when the module loads, with one conversion tile per ads
 * platform spread into the middle. `tileSpec` scans it and throws on an id that it doesn't hold,
 * so callers get a usable tile or an error.
 */
import { DeckError } from "../../deck-error.ts";
import { SOURCE_LABELS } from "../data-sources.ts";
import type { NumberFormat } from "../payloads.ts";
import { ADS_PLATFORMS } from "../sections/ads.ts";

export interface TileSpec {
  id: string;
  label: string;
  format: NumberFormat;
  /** The name of a scalar query. */
  query: string;
}

/**
 * The query doubles as the id: `tile("ads.roas", "ROAS", "ratio")` has "ads.roas" as both. Two
 * tiles on one query would therefore collide.
 */
function tile(query: string, label: string, format: NumberFormat): TileSpec {
  return { id: query, label, format, query };
}

/** Every single figure that a desk can show. Positions store these ids: don't rename one. */
export const TILES: readonly TileSpec[] = [
  tile("sales.total", "销售额", "money"),
  tile("orders.count", "订单数", "count"),
  tile("orders.average_value", "客单价", "money"),
  tile("orders.refund_rate", "退款率", "percent"),
  tile("approvals.pending_replies", "待回复", "count"),
  tile("approvals.pending_changes", "待批的改动", "count"),
  tile("approvals.decided", "处理的卡片", "count"),
  tile("approvals.as_proposed_rate", "原样通过率", "percent"),
  tile("refunds.paid", "退出去的款", "money"),
  tile("csat.rate", "满意度", "percent"),
  tile("email_marketing.click_rate", "营销邮件点击率", "percent"),
  tile("ga4.users", "访客", "count"),
  tile("ga4.sessions", "访问次数", "count"),
  tile("ga4.conversion_rate", "转化率", "percent"),
  tile("ads.spend", "广告花费", "money"),
  tile("ads.roas", "ROAS", "ratio"),
  tile("ads.ctr", "广告点击率", "percent"),
  ...ADS_PLATFORMS.map((platform) =>
    tile(`ads.conversions.${platform}`, `今日转化（${SOURCE_LABELS[`ads_${platform}`]}）`, "count"),
  ),
  tile("social.posts", "发帖", "count"),
  tile("social.impressions", "曝光", "count"),
  tile("social.new_followers", "新增关注", "count"),
  tile("pr.mention_count", "品牌提及", "count"),
  tile("pr.negative_share", "负面占比", "percent"),
  tile("design.delivered", "交付的设计", "count"),
];

export function tileSpec(id: string): TileSpec {
  // The first match wins, so a second entry with the same id would be out of reach.
  const spec = TILES.find((candidate) => candidate.id === id);
  if (!spec) throw new DeckError("UNKNOWN_TILE", `没有这个数字块：${id}`, { id });
  return spec;
}

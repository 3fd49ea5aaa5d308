import { isOpenApproval } from "@plenvaro/contracts";
import { textColumn } from "../payloads.ts";
import { changeKindOf } from "./approvals.ts";
import { MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";

/** The kinds of change that one trade decides. */
interface Lane {
  lane: string;
  /** The title of the first column. */
  label: string;
  kinds: readonly string[];
}

/** A feature that stages a new kind of change adds it to its lane. */
const LANES: readonly Lane[] = [
  { lane: "after_sales", label: "售后", kinds: ["refund", "reship", "address_change"] },
  { lane: "store", label: "店铺改动", kinds: ["price_change", "inventory_adjust", "shop_op"] },
  {
    lane: "site",
    label: "建站改动",
    kinds: [
      "store_setup",
      "url_redirect",
      "theme_install",
      "publish_theme",
      "email_template_edit",
      "app_install",
      "app_config",
    ],
  },
  {
    lane: "ads",
    label: "广告改动",
    kinds: [
      "create_campaign",
      "budget_change",
      "bid_change",
      "pause_ad",
      "creative_swap",
      "ads_sheet",
      "ads_activate",
      "ads_undo",
    ],
  },
  { lane: "kol", label: "红人合作", kinds: ["kol_outreach", "kol_collaboration", "kol_deliverable_review"] },
  {
    lane: "social",
    label: "社媒改动",
    kinds: [
      "social_post",
      "social_profile_edit",
      "community_moderation",
      "community_broadcast",
      "community_membership",
    ],
  },
  { lane: "pr", label: "对外发声", kinds: ["press_release"] },
  { lane: "design", label: "设计", kinds: ["design_request", "design_brief", "design_variant", "asset_publish"] },
  { lane: "amazon", label: "Listing 改动", kinds: ["amazon_listing"] },
  { lane: "b2b", label: "客户跟进", kinds: ["b2b_outreach", "b2b_reply", "b2b_sample"] },
];

export function laneQuery({ lane, label, kinds }: Lane): QueryDef {
  return query(`changes.pending_${lane}`, "approvals", "table", ({ approvals }) => {
    const rows = approvals.filter(isOpenApproval).flatMap((card) => {
      const { title, created_at, state } = card;
      const kind = changeKindOf(card);
      return kind !== undefined && kinds.includes(kind) ? { title, kind, created_at, state } : [];
    });
    return {
      columns: [
        textColumn("title", label),
        textColumn("kind", "种类"),
        textColumn("created_at", "提上来的时间"),
        textColumn("state", "状态"),
      ],
      rows: newestFirst(rows, ({ created_at }) => created_at).slice(0, MAX_ROWS),
    };
  });
}

export const LANE_QUERIES: readonly QueryDef[] = LANES.map(laneQuery);

/*
 * Decides which blocks and default tiles a role sees, and resolves blocks by id. A role id is
 * reduced to its base role and looked up in `VIEW_BY_ROLE`, with the shop's view as the fallback;
 * blocks, tiles and sources all go through that one step. Both maps are built once, when the
 * module loads. `BLOCK_BY_ID` is derived from the finished views plus a legacy list, so a block
 * that is in neither can't be resolved.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import { KOL_CHANNEL_IDS } from "@plenvaro/kol-core";
import { DeckError } from "../../deck-error.ts";
import type { DataSourceId } from "../data-sources.ts";
import { ADS_PLATFORMS } from "../sections/ads.ts";
import type { BlockDef } from "./block.ts";
import {
  adsBlocks,
  AMAZON_BLOCKS,
  B2B_BLOCKS,
  COMMUNITY_SUPPORT_BLOCKS,
  DESIGN_BLOCKS,
  FORUM_BLOCKS,
  KOL_BLOCKS,
  KOL_LEGACY_BLOCKS,
  MONITORING_BLOCKS,
  OWNER_BLOCKS,
  PRESS_BLOCKS,
  QUEUE_BLOCKS,
  SEO_BLOCKS,
  SHOP_BLOCKS,
  SITE_BLOCKS,
  SOCIAL_BLOCKS,
  SUPPORT_BLOCKS,
} from "./role-blocks.ts";

interface View {
  /** In the order in which they are shown. */
  blocks: readonly BlockDef[];
  /** What the home page shows until somebody chooses. */
  tiles: readonly string[];
}

/**
 * The queue blocks are appended after the role's own. `view([], ...)`, as used for
 * "common.member", therefore still shows them, and nothing else.
 */
function view(blocks: readonly BlockDef[], ...tiles: string[]): View {
  return { blocks: [...blocks, ...QUEUE_BLOCKS], tiles };
}

/**
 * A name here becomes a key of the map: "tiktok" gives "social.tiktok". A social channel that is
 * in neither this list nor the next falls back to the shop's view.
 */
const SOCIAL_CHANNELS = ["instagram", "facebook", "tiktok", "youtube", "x", "threads", "linkedin", "reddit"];
/** Groups and chats, where answering counts and reach is not reported. */
const COMMUNITY_CHANNELS = ["facebook_group", "discord", "telegram_group", "whatsapp"];

/**
 * Also the fallback in `viewOf`, so a change here reaches the roles that the map doesn't know, not
 * just "dtc.store".
 */
const SHOP_VIEW = view(SHOP_BLOCKS, "sales.total", "orders.count", "orders.average_value", "ga4.conversion_rate");
const SUPPORT_VIEW = view(
  SUPPORT_BLOCKS,
  "approvals.pending_replies",
  "approvals.as_proposed_rate",
  "refunds.paid",
  "orders.count",
);
const SITE_VIEW = view(SITE_BLOCKS, "ga4.sessions", "ga4.conversion_rate", "approvals.pending_changes");
const KOL_VIEW = view(KOL_BLOCKS, "approvals.pending_replies", "approvals.pending_changes", "approvals.decided");
const SOCIAL_VIEW = view(
  SOCIAL_BLOCKS,
  "social.posts",
  "social.impressions",
  "social.new_followers",
  "approvals.pending_replies",
);
/**
 * Has the blocks of `SOCIAL_VIEW` and differs in its default tiles alone, with pending replies
 * first.
 */
const COMMUNITY_VIEW = view(SOCIAL_BLOCKS, "approvals.pending_replies", "social.posts", "approvals.decided");

/** By base role. */
export const VIEW_BY_ROLE: ReadonlyMap<string, View> = new Map([
  ["common.owner", view(OWNER_BLOCKS, "sales.total", "orders.count", "ads.spend", "approvals.pending_changes")],
  ["common.member", view([], "approvals.decided", "approvals.as_proposed_rate")],
  ["dtc.store", SHOP_VIEW],
  ["dtc.support", SUPPORT_VIEW],
  ["dtc.live-chat", SUPPORT_VIEW],
  [
    "dtc.community-support",
    view(COMMUNITY_SUPPORT_BLOCKS, "approvals.pending_replies", "approvals.decided", "approvals.as_proposed_rate"),
  ],
  ["dtc.seo", view(SEO_BLOCKS, "ga4.users", "ga4.sessions", "ga4.conversion_rate")],
  ["site.shopify-build", SITE_VIEW],
  ["site.shopify-theme", SITE_VIEW],
  ...ADS_PLATFORMS.map(
    (platform) =>
      [
        `ads.${platform}`,
        view(adsBlocks(platform), "ads.spend", "ads.roas", "ads.ctr", `ads.conversions.${platform}`),
      ] as const,
  ),
  ...KOL_CHANNEL_IDS.map((channel) => [`kol.${channel}`, KOL_VIEW] as const),
  ...SOCIAL_CHANNELS.map((channel) => [`social.${channel}`, SOCIAL_VIEW] as const),
  ...COMMUNITY_CHANNELS.map((channel) => [`social.${channel}`, COMMUNITY_VIEW] as const),
  ["pr.press", view(PRESS_BLOCKS, "pr.mention_count", "pr.negative_share", "approvals.pending_changes")],
  ["pr.monitoring", view(MONITORING_BLOCKS, "pr.mention_count", "pr.negative_share")],
  ["pr.reddit", view(FORUM_BLOCKS, "pr.mention_count", "approvals.pending_replies")],
  ["design.dtc", view(DESIGN_BLOCKS, "design.delivered", "approvals.pending_changes")],
  ["amz.store", view(AMAZON_BLOCKS, "approvals.pending_changes", "approvals.decided")],
  ["b2b.sales", view(B2B_BLOCKS, "approvals.pending_replies", "approvals.pending_changes", "approvals.decided")],
]);

/**
 * A block that several views share comes up several times here, and the map keeps one entry per
 * id. Where two different blocks had the same id, the later would win, and the legacy blocks come
 * last. Listing those here lets `blockDef` resolve their ids without a view having to show them.
 */
const BLOCK_BY_ID = new Map(
  [...[...VIEW_BY_ROLE.values()].flatMap(({ blocks }) => blocks), ...KOL_LEGACY_BLOCKS].map((block) => [
    block.id,
    block,
  ]),
);

/** A role that a company wrote itself gets the shop's view. */
function viewOf(roleId: string): View {
  // The map is keyed by base role, so the id has to be reduced before the lookup; a miss is not an
  // error.
  return VIEW_BY_ROLE.get(baseRoleId(roleId)) ?? SHOP_VIEW;
}

export function blocksForRole(roleId: string): readonly BlockDef[] {
  return viewOf(roleId).blocks;
}

export function defaultTilesForRole(roleId: string): string[] {
  // A copy, because several roles share one view object: a caller that reorders or extends its
  // list would otherwise change the defaults of the others.
  return [...viewOf(roleId).tiles];
}

/** The sources that a role's view draws on, its default tiles included. */
export function sourcesOfRole(roleId: string): DataSourceId[] {
  return [...new Set(blocksForRole(roleId).map(({ source }) => source))];
}

export function allBlocks(): BlockDef[] {
  // In the order in which the ids first came up: view by view, then the legacy blocks that no view
  // had brought in.
  return [...BLOCK_BY_ID.values()];
}

export function blockDef(id: string): BlockDef {
  const block = BLOCK_BY_ID.get(id);
  if (!block) throw new DeckError("UNKNOWN_COMPONENT", `没有这个积木：${id}`, { id });
  return block;
}

/*
 * Maps a kind of card to the layout it is drawn with and the category it is filed under. Staged
 * changes are looked up by their kind of change in BY_CHANGE, and everything else by its own kind
 * in BY_KIND. `layoutFor` and `categoryKey` both read the pair through `presentationOf`, but treat
 * an unknown kind differently: the layout has a default, the category has none. `changeKindsIn`
 * goes the other way, from a category to its kinds of change.
 */
import { tableOf } from "../fields.ts";

export { isQueueCard } from "@plenvaro/contracts/cards";

/**
 * These words are also part of the translation keys that `verbKey` builds, such as
 * "verb.money.approve". Renaming a layout therefore means renaming its keys, and a new one needs
 * its own.
 */
export type CardLayout =
  | "change"
  /** Words that leave the house. */
  | "outbound"
  /** A change that spends, returns or sets money. */
  | "money"
  | "variants"
  | "choice"
  /** A standing rule, or a right. */
  | "policy"
  /** Somebody asks to be let in, or offers something. */
  | "request"
  | "plan"
  | "notice"
  | "report";

const DEFAULT_LAYOUT: CardLayout = "change";

/**
 * The category is a plain string, so the compiler doesn't catch a misspelt one: the kind would
 * just be filed under a category of its own.
 */
type Presentation = readonly [layout: CardLayout, category: string];

/** A feature that brings a kind of card adds its row here, and its button texts in `actions.ts`. */
const BY_KIND = tableOf<Presentation>({
  outbound_draft: ["outbound", "message"],
  policy_change: ["policy", "rules"],
  instruction_rule: ["policy", "rules"],
  autonomy_promotion: ["policy", "autonomy"],
  skill_promotion: ["policy", "skills"],
  skill_lesson: ["policy", "skills"],
  knowledge_update: ["policy", "knowledge"],
  knowledge_mapping: ["plan", "knowledge"],
  knowledge_batch: ["policy", "knowledge"],
  knowledge_conflict: ["choice", "knowledge"],
  knowledge_recheck: ["choice", "knowledge"],
  knowledge_question: ["request", "knowledge"],
  knowledge_toggle: ["policy", "knowledge"],
  content_update: ["policy", "skills"],
  content_conflict: ["choice", "skills"],
  content_digest: ["choice", "skills"],
  official_plugin: ["request", "plugins"],
  setup: ["request", "connections"],
  computer_use: ["request", "computer"],
  terminal_command: ["request", "computer"],
  scheduled_task: ["plan", "schedule"],
  workflow_step: ["request", "schedule"],
  daily_plan: ["plan", "work"],
  message_rule: ["policy", "rules"],
  gmail_spam: ["choice", "message"],
  route_choice: ["choice", "work"],
  claim: ["request", "work"],
  work_handoff: ["request", "work"],
  membership_request: ["request", "team"],
  workspace_join: ["request", "team"],
  peer_offer: ["request", "team"],
  org_duplicate: ["request", "team"],
  offboarding: ["request", "team"],
  company_mode_notice: ["choice", "team"],
  outbox_unresolved: ["choice", "message"],
  sender_mismatch: ["choice", "message"],
  system_alert: ["notice", "system"],
  digest: ["report", "report"],
  daily_report: ["report", "report"],
  review: ["report", "report"],
  weekly_review: ["report", "report"],
  seo_report: ["report", "report"],
});

/**
 * Keyed by the kind of change inside a "staged_change" card. These names are never looked up in
 * BY_KIND, so a row in the wrong table has no effect on such a card.
 */
const BY_CHANGE = tableOf<Presentation>({
  refund: ["money", "after_sales"],
  reship: ["change", "after_sales"],
  address_change: ["change", "after_sales"],
  price_change: ["money", "shop"],
  discount_code: ["money", "shop"],
  listing_edit: ["change", "shop"],
  inventory_adjust: ["change", "shop"],
  shop_op: ["change", "shop"],
  launch_check: ["report", "site"],
  store_setup: ["change", "site"],
  url_redirect: ["change", "site"],
  theme_install: ["change", "site"],
  publish_theme: ["change", "site"],
  email_template_edit: ["change", "site"],
  app_install: ["change", "site"],
  app_config: ["change", "site"],
  create_campaign: ["money", "ads"],
  budget_change: ["money", "ads"],
  bid_change: ["money", "ads"],
  ads_activate: ["money", "ads"],
  ads_sheet: ["money", "ads"],
  ads_undo: ["money", "ads"],
  pause_ad: ["change", "ads"],
  creative_swap: ["change", "ads"],
  social_post: ["outbound", "social"],
  social_profile_edit: ["change", "social"],
  community_broadcast: ["outbound", "social"],
  community_membership: ["request", "social"],
  community_rules: ["policy", "social"],
  community_moderation: ["change", "social"],
  kol_outreach: ["outbound", "kol"],
  kol_tracked_link: ["change", "kol"],
  kol_collaboration: ["change", "kol"],
  kol_deliverable_review: ["change", "kol"],
  kol_sample: ["money", "kol"],
  kol_payment: ["money", "kol"],
  press_release: ["outbound", "pr"],
  design_request: ["change", "design"],
  design_brief: ["change", "design"],
  design_variant: ["variants", "design"],
  asset_publish: ["change", "design"],
  amazon_listing: ["change", "amazon"],
  b2b_outreach: ["change", "b2b"],
  b2b_reply: ["change", "b2b"],
  b2b_sample: ["change", "b2b"],
  plenvaro_service_order: ["money", "services"],
  plenvaro_service_payment: ["money", "services"],
});

/** The kinds of change of one trade. Its lane and its highlights follow from this, so a new kind needs only its row. */
export function changeKindsIn(category: string): string[] {
  // Looks through BY_CHANGE alone, in the order of its rows: "design" gives design_request,
  // design_brief, design_variant and asset_publish. A category that occurs only in BY_KIND, such
  // as "team", gives an empty list. The check on `kind` is there for the type, since the table's
  // keys may be undefined.
  return [...BY_CHANGE].flatMap(([kind, [, filedUnder]]) => (kind && filedUnder === category ? kind : []));
}

export function layoutFor(kind: string, changeKind?: string): CardLayout {
  // A kind without a row still gets a usable card: it is drawn as a "change".
  return presentationOf(kind, changeKind)?.[0] ?? DEFAULT_LAYOUT;
}

export function categoryKey(kind: string, changeKind?: string): string | undefined {
  const category = presentationOf(kind, changeKind)?.[1];
  // A staged change of the kind "refund" gives "category.after_sales". An unknown kind gives
  // undefined, so callers have to cope with a card without a category.
  return category && `category.${category}`;
}

function presentationOf(kind: string, changeKind: string | undefined): Presentation | undefined {
  // `changeKind` counts for staged changes only and is ignored for other kinds. A staged change
  // without one finds no row.
  return kind === "staged_change" ? BY_CHANGE.get(changeKind) : BY_KIND.get(kind);
}

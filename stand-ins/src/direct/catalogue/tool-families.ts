// The names of the server's own tools by family, and which duties get them. Each feature describes and runs its own.
import type { JsonObject } from "@plenvaro/contracts";
import {
  READ_AMAZON_REVIEWS_TOOL,
  READ_INSTAGRAM_ACCOUNTS_TOOL,
  READ_REDDIT_TOOL,
  READ_WEBPAGE_TOOL,
  YOUTUBE_TRANSCRIPT_TOOL,
} from "./research-tools.ts";
import { orderTools, withoutNamespace } from "./tool-names.ts";

/** A role, as far as its tools depend on it. */
export interface Duty {
  /**
   * Matched by exact string. A capability that no lookup knows brings no tools and raises no
   * error.
   */
  capabilities: readonly string[];
}

/**
 * Names stand here without a namespace, since `isReportDocTool` strips one before it looks.
 */
export const REPORT_DOC_TOOL_NAMES: readonly string[] = [
  "list_doc_destinations",
  "remove_doc_destination",
  "set_doc_destination",
  "write_report_to_doc",
];
export const SETUP_REQUEST_TOOL_NAMES: readonly string[] = ["request_setup"];
export const AMAZON_KEYWORD_TOOL_NAMES: readonly string[] = [
  "get_amazon_keywords",
  "mark_amazon_keyword",
  "read_amazon_keywords",
];
export const AMAZON_LISTING_TOOL_NAMES: readonly string[] = [
  "get_listing_checkup",
  "read_amazon_listings",
  "set_listing_check_rule",
];
export const GAP_ASK_TOOL_NAMES: readonly string[] = ["ask_route_save", "ask_route_try"];
export const GAP_NOTE_TOOL_NAMES: readonly string[] = ["note_knowledge_gap"];
export const GOOGLE_ALERTS_TOOL_NAMES: readonly string[] = ["build_google_alerts", "report_google_alerts"];
export const KNOWLEDGE_IMPORT_TOOL_NAMES: readonly string[] = ["import_knowledge_source", "tidy_knowledge"];
export const KNOWLEDGE_LEARN_TOOL_NAMES: readonly string[] = ["learn_support_knowledge", "propose_knowledge_toggle"];
export const MEETING_TOOL_NAMES: readonly string[] = ["meeting_read", "meeting_search"];
export const PROACTIVE_ADVISOR_TOOL_NAMES: readonly string[] = [
  "apply_proactive_consensus",
  "decide_proactive_experiment",
];
export const TERMINAL_TOOL_NAMES: readonly string[] = ["run_terminal"];
export const PLENVARO_SERVICE_TOOL_NAMES: readonly string[] = ["draft_service_order", "find_service"];
/**
 * Also spread into the `seo_geo` desk tools below, so a name added here reaches those roles as
 * well.
 */
export const LINK_TOOL_NAMES: readonly string[] = ["list_link_records", "save_link_record"];
export const ASSISTANT_READ_TOOLS: readonly string[] = [
  "work_overview",
  "my_pending_cards",
  "recent_sent",
  "matter_progress",
];
/**
 * `orderTools` sorts and drops repeats, so "hand_to_position" comes first here although it is
 * written after the read tools.
 */
export const ASSISTANT_TOOL_NAMES: readonly string[] = orderTools([
  ...ASSISTANT_READ_TOOLS,
  "hand_to_position",
  "plan_fanout",
]);
/**
 * Stays in the order written; it doesn't pass through `orderTools`.
 */
export const RESEARCH_TOOL_NAMES: readonly string[] = [
  READ_AMAZON_REVIEWS_TOOL,
  READ_REDDIT_TOOL,
  YOUTUBE_TRANSCRIPT_TOOL,
  READ_WEBPAGE_TOOL,
  READ_INSTAGRAM_ACCOUNTS_TOOL,
];

/**
 * From a capability to the tools that it brings. `request_design` is both a capability and the
 * name of its one tool, while `design_desk` brings two others and not that one.
 */
const DESK_TOOLS_BY_CAPABILITY = new Map<string, readonly string[]>([
  ["press_releases", ["list_press_releases", "draft_press_release"]],
  ["forum_posts", ["list_forum_posts", "draft_forum_post"]],
  ["seo_geo", ["query_seo_today", "query_geo_metrics", ...LINK_TOOL_NAMES]],
  ["b2b_records", ["list_b2b_records"]],
  ["b2b_contacts", ["save_b2b_contacts"]],
  ["design_desk", ["list_design_requests", "get_brand_system"]],
  ["request_design", ["request_design"]],
]);
/**
 * Derived from the map, so a tool added to a capability appears here without a second edit. It is
 * worked out while the module loads, and therefore has to stand below the map.
 */
export const DESK_TOOL_NAMES: readonly string[] = orderTools([...DESK_TOOLS_BY_CAPABILITY.values()].flat());

/**
 * `as const` keeps the literal strings, so a union type of the kinds can be taken from this list.
 */
export const B2B_RECORD_KINDS = [
  "inquiries",
  "quotes",
  "samples",
  "accounts",
  "contacts",
  "shows",
  "leads",
  "shipments",
] as const;
export const AMAZON_KEYWORD_SOURCES = ["autocomplete", "competitor_listing", "own_listing", "user"] as const;
export const AMAZON_KEYWORD_MARKS = ["core", "exclude", "in_listing"] as const;
export const AMAZON_KEYWORDS_ADDRESS = "plenvaro://amazon-keywords/all";
export const MEETING_READ_CHARS = 3000;

/** One channel by which a knowledge gap is asked. */
export const CHANNEL_SCHEMA: JsonObject = {
  type: "object",
  description:
    "一条渠道。kind=sheet：登记到飞书在线表格（url 必填，title 可填表名）；kind=feishu_dm：给某人发飞书私信（name 必填，再给 email 或 mobile 之一用来找人）；kind=feishu_group：在飞书群里问（name = 群名）。",
  properties: {
    kind: { type: "string", enum: ["sheet", "feishu_dm", "feishu_group"] },
    url: { type: "string", description: "sheet：表的链接" },
    title: { type: "string", description: "sheet：表名（如「问题对接表」）" },
    name: { type: "string", description: "feishu_dm：人名（可带职务）；feishu_group：群名" },
    email: { type: "string", description: "feishu_dm：他在飞书里用的邮箱" },
    mobile: { type: "string", description: "feishu_dm：他在飞书里用的手机号" },
  },
  required: ["kind"],
};

/**
 * Drops a single namespace: "x.write_report_to_doc" matches, but "x.y.write_report_to_doc"
 * doesn't, because "y.write_report_to_doc" is left. A name without a dot is compared whole.
 */
export const isReportDocTool = (name: string): boolean => REPORT_DOC_TOOL_NAMES.includes(withoutNamespace(name));
/**
 * Compares the name whole, so one with a prefix doesn't match, unlike in the checks on either
 * side.
 */
export const isAssistantTool = (name: string): boolean => ASSISTANT_TOOL_NAMES.includes(name);
/**
 * Looks at what follows the last "__": "a__b__run_terminal" matches, and so does plain
 * "run_terminal". A dot is no separator here, so "a.run_terminal" doesn't match.
 */
export const isTerminalTool = (name: string): boolean => TERMINAL_TOOL_NAMES.includes(name.split("__").at(-1) ?? "");

export const isAmazonKeywordRole = (role: Duty): boolean => role.capabilities.includes("amazon_keywords");
export const isAmazonListingRole = (role: Duty): boolean => role.capabilities.includes("amazon_listing");
export const isKnowledgeLearnRole = (role: Duty): boolean => role.capabilities.includes("support_knowledge");

/**
 * Hands out a copy, so that a caller can sort or extend it without changing the shared list.
 */
export function meetingToolsFor(role: Duty): string[] {
  return role.capabilities.includes("meetings") ? [...MEETING_TOOL_NAMES] : [];
}

/**
 * Order and repeats among the capabilities don't matter, as `orderTools` settles both:
 * ["b2b_contacts", "b2b_records"] gives ["list_b2b_records", "save_b2b_contacts"]. An unknown
 * capability adds nothing.
 */
export function deskToolsFor(role: Duty): string[] {
  return orderTools(role.capabilities.flatMap((capability) => DESK_TOOLS_BY_CAPABILITY.get(capability) ?? []));
}

/*
 * Sorts tools and texts into the same few kinds of action, so that what a tool does can be
 * compared with what a person talks about. Tools are mapped by name, texts by the patterns in
 * TOPIC. A tool has one kind at most, but a text may have several or none.
 */
import { bareToolName } from "@plenvaro/contracts/runs";
import { anyOf } from "@plenvaro/contracts/text";

/** One for each family of tools that make cards. */
export const ACTION_KINDS = ["mail", "post", "refund", "table", "doc"] as const;
export type ActionKind = (typeof ACTION_KINDS)[number];

export const DRAFT_TOOL = "draft_reply";
export const REFUND_TOOL = "stage_refund";

/** The cards of a tool that isn't listed always wait for a click. */
const KIND_BY_TOOL = new Map<string, ActionKind>([
  [DRAFT_TOOL, "mail"],
  ["stage_social_post", "post"],
  ["stage_reddit_write", "post"],
  ["draft_forum_post", "post"],
  [REFUND_TOOL, "refund"],
  ["update_table_records", "table"],
  ["write_report_to_doc", "doc"],
]);

/**
 * A topic is only a mention, not an order. Patterns may overlap: "回复他退款" is both mail and refund.
 * The Record type makes a new kind fail to compile until it has a pattern.
 */
export const TOPIC: Record<ActionKind, RegExp> = {
  mail: anyOf(
    /邮件|回信|回复|回邮|封信|[这那一]封|写信|写封|回封/,
    /\b(?:e-?mails?|mails?|reply|replies|respond|write back)\b/,
  ),
  post: anyOf(
    /帖|推文|动态|社媒|发布|论坛|小红书|微博/,
    /\b(?:posts?|tweets?|publish|forum|instagram|facebook|linkedin|tiktok|reddit|subreddit)\b/,
  ),
  refund: anyOf(/退款|退钱|退给|退[他她]|退 ?[\d$€£¥]/, /\brefunds?\b/),
  table: anyOf(/表格|[进到入]表|表里|任务表|[这那]一?行/, /\b(?:tables?|(?:spread)?sheets?|rows?)\b/),
  doc: anyOf(/文档/, /\b(?:docs?|documents?)\b/),
};

export function kindOf(tool: string): ActionKind | undefined {
  return KIND_BY_TOOL.get(bareToolName(tool));
}

export function topicsOf(text: string): ActionKind[] {
  return ACTION_KINDS.filter((kind) => TOPIC[kind].test(text));
}

export function anyTopic(text: string): boolean {
  return topicsOf(text).length > 0;
}

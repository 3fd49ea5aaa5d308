// The tools that a runtime itself has to recognise.

export const STAGE_TOOL = "stage_refund";
export const DRAFT_TOOL = "draft_reply";
export const READ_SKILL_TOOL = "read_skill";
export const WEB_SEARCH_TOOL = "web_search";
export const WEB_FETCH_TOOL = "web_fetch";
export const THEME_READ_FILE_TOOL = "theme_read_file";
export const PROPOSE_MESSAGE_RULE_TOOL = "propose_message_rule";

/** Through these a model hands in what a run produces. Each ends in a card. */
export const OUTPUT_TOOLS: ReadonlySet<string> = new Set([STAGE_TOOL, DRAFT_TOOL]);

/** Drops one namespace only: "a.b.c" is the tool "b.c" of "a". */
export function withoutNamespace(name: string): string {
  return name.slice(name.indexOf(".") + 1);
}

/** Each name once, by code unit. Every runtime offers tools in this order, so that the prompt's cache holds. */
export function orderTools(names: readonly string[]): string[] {
  return [...new Set(names)].sort();
}

import { recordOf } from "@plenvaro/contracts/lenient";
import { tableOf } from "../fields.ts";
import type { ActionLabels, CardAction } from "./actions.ts";
import type { CardLayout } from "./card-kinds.ts";

const VERB_BY_KIND = tableOf<ActionLabels>({
  autonomy_promotion: { approve: "verb.autonomy.grant", reject: "verb.autonomy.keep_asking" },
  instruction_rule: { approve: "verb.rule.keep", reject: "verb.rule.just_once" },
  work_handoff: { approve: "verb.handoff.take", reject: "verb.handoff.decline" },
});

/** What the kinds of a layout call its primary action, which is "approve" in every layout. */
const PRIMARY_BY_KIND: Partial<Record<CardLayout, ReadonlyMap<string | undefined, string>>> = {
  outbound: tableOf({ staged_change: "verb.outbound.publish" }),
  request: tableOf({
    computer_use: "verb.request.allow",
    terminal_command: "verb.request.allow",
    membership_request: "verb.request.admit",
  }),
  plan: tableOf({ scheduled_task: "verb.plan.enable" }),
};

const REPLY_FORMS: readonly unknown[] = ["social_reply", "social_reply_batch", "social_dm_reply"];

/** The translation key of a button. "open" and "snooze" read the same on every card, and have none. */
export function verbKey(layout: CardLayout, action: CardAction, kind?: string): string | undefined {
  if (action === "open" || action === "snooze") return undefined;
  const primary = action === "approve" ? PRIMARY_BY_KIND[layout]?.get(kind) : undefined;
  return VERB_BY_KIND.get(kind)?.[action] ?? primary ?? `verb.${layout}.${action}`;
}

/** Whether a draft publishes a new post, rather than answering somebody. */
export function isOutboundPostPayload(value: unknown): boolean {
  const payload = recordOf(value);
  if (payload.form === "reddit_write") return isPostKind(recordOf(payload.target).kind);
  if (payload.form === "social_post") return true;
  if (REPLY_FORMS.includes(payload.form)) return false;
  if (isPostKind(recordOf(payload.venue_target).kind)) return true;
  const namesPost = Boolean(payload.post_kind) || isPostKind(payload.target_kind);
  return namesPost && !payload.in_reply_to && !payload.parent_text;
}

function isPostKind(kind: unknown): boolean {
  return kind === "submit" || kind === "post";
}

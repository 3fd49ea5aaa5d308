/*
 * Writes and sends the notices that tell people in a brand about rule changes. A change to a
 * message or sender rule is put into a sentence, the people concerned are picked, and each notice
 * goes out through tell, which other code uses directly for its own notices.
 */
import type { MessageRule, SenderRule } from "@plenvaro/channels/messages";
import { notifications } from "../../../notifications/feature.ts";
import type { Notification } from "../../../notifications/notification.ts";
import type { InboxContext } from "../context.ts";

export type RuleChange = "created" | "updated" | "deleted" | "restored";

/**
 * "restored" has no verb here because its sentence wraps around the rule's name and is built
 * separately.
 */
const VERBS = { created: "建了", updated: "改了", deleted: "删了" };

export function areRulesShared({ chart }: InboxContext): boolean {
  return chart.memberIds().length > 1;
}

/** A notice that can't be stored is reported as "<what>_notify_failed", and fails nothing else. */
export function tell({ brand }: InboxContext, what: string, notice: Omit<Notification, "workspace_id">): void {
  try {
    brand.server.shared(notifications).notify({ ...notice, workspace_id: brand.id });
  } catch (error) {
    brand.server.report(`${what}_notify_failed`, error);
  }
}

export function noticeOfMessageRule(context: InboxContext, by: string, change: RuleChange, rule: MessageRule): void {
  // Only its author can see a personal rule, so colleagues hear nothing of it.
  if (rule.scope.kind === "personal") return;
  const what = `消息规则「${rule.name}」`;
  const deed = change === "restored" ? `撤回了${what}的删除` : `${VERBS[change]}${what}`;
  // Stays undefined when no action hands mail to a position, and the notice then goes to all
  // members.
  const position_id = rule.actions.find((action) => action.type === "hand_to")?.position_id;
  tellColleagues(context, "message_rule", { by, deed, position_id, key: `message_rule_change:${rule.id}` });
}

export function noticeOfSenderRule(
  context: InboxContext,
  by: string,
  change: "deleted" | "restored",
  rule: SenderRule,
): void {
  const what = `发件人规则「${rule.sender}」`;
  const deed = change === "restored" ? `撤回了${what}的删除` : `删了${what}，下一封会重新判`;
  tellColleagues(context, "sender_rule", { by, deed, position_id: rule.position_id, key: `sender_rule:${rule.id}` });
}

/** A rule that feeds a position concerns its holders, any other the whole brand. */
function tellColleagues(
  context: InboxContext,
  what: string,
  { by, deed, position_id, key }: { by: string; deed: string; position_id: string | undefined; key: string },
): void {
  if (!areRulesShared(context)) return;
  const { chart } = context;
  const position = position_id === undefined ? undefined : chart.positionFor(position_id);
  // A position that can't be found also falls back to all members.
  const people = position ? chart.holdersOf(position).map(({ person_id }) => person_id) : chart.memberIds();
  const notice = { category: "team", text: `${chart.personName(by)} ${deed}`, href: "/messages?panel=rules", key };
  // The set keeps someone listed twice from being told twice, and whoever made the change isn't
  // told at all.
  for (const person_id of new Set(people)) if (person_id !== by) tell(context, what, { ...notice, person_id });
}

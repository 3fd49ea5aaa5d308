/*
 * Prepares the rules a person may see for display, each with a plain sentence, its recent hit
 * count and sample mails. Samples come from the hits noted on the mails of the trial pool, while
 * counts come from the rule's own daily tally, so the two can differ. The digest and follow-up
 * rules are appended as system entries, and recently deleted rules form a separate list.
 */
import {
  actionZh,
  DIGEST_SYSTEM_RULE_ID,
  whenZh,
  type MessageRule,
  type RuleContext,
  type RuleDraft,
} from "@plenvaro/channels/messages";
import type { InboxContext, Person } from "../context.ts";
import { FOLLOW_UP_RULE_VIEW } from "../follow-up/rows.ts";
import { digestRuleOf } from "./digest.ts";
import { areRulesShared } from "./notices.ts";
import { isRestorable, isVisible, ruleContextOf } from "./rule-service.ts";
import { SAMPLE_SIZE, sampleOf, trialPool } from "./trial.ts";

export function plainWords({ when, actions }: RuleDraft, names: RuleContext): string {
  return `${whenZh(when)} → ${actions.map((action) => actionZh(action, names)).join("，")}`;
}

export function recentHits({ hit_days = {} }: Pick<MessageRule, "hit_days">, now: string): number {
  // Today and the 29 days before it make a window of 30; on the 30th of a month it starts on the
  // 1st. ISO days sort as text, so the comparison below needs no parsing.
  const first = Temporal.PlainDate.from(now.slice(0, 10)).subtract({ days: 29 }).toString();
  return Object.entries(hit_days).reduce((sum, [day, count]) => (day >= first ? sum + count : sum), 0);
}

export function listRules(context: InboxContext, actor: Person) {
  const { store, brand, chart } = context;
  const now = brand.clock.now();
  const shared = areRulesShared(context);
  const names = ruleContextOf(context);
  const hits = trialPool(context).flatMap((mail) =>
    (mail.triage?.rule_hits ?? []).map(({ rule_id }) => ({ rule_id, mail })),
  );
  // Grouped once, so that each rule finds its samples without going through all the hits again.
  const hitsByRule = Map.groupBy(hits, ({ rule_id }) => rule_id);
  const viewOf = (rule: MessageRule) => ({
    ...rule,
    plain: plainWords(rule, names),
    hits: recentHits(rule, now),
    samples: (hitsByRule.get(rule.id) ?? []).slice(0, SAMPLE_SIZE).map(({ mail }) => sampleOf(mail)),
  });

  // The stored digest rule is left out because it is added below in its own form. Deleted rules
  // are still in here.
  const visible = store.messageRules().filter((rule) => rule.id !== DIGEST_SYSTEM_RULE_ID && isVisible(rule, actor));
  const digest = digestRuleOf(context);
  const deleted = visible
    .filter(({ deleted_at }) => isRestorable(deleted_at, now))
    .sort((a, b) => (b.deleted_at ?? "").localeCompare(a.deleted_at ?? ""))
    .map((rule) => ({
      ...viewOf(rule),
      ...(shared && { deleted_by_name: chart.personName(rule.deleted_by ?? "") }),
      ...(rule.deleted_by === actor.person_id && { deleted_by_me: true }),
    }));
  // A rule deleted too long ago to be restored appears in neither list.
  return {
    rules: [
      ...visible.filter(({ deleted_at }) => !deleted_at).map(viewOf),
      { ...digest, system: true, plain: `每天 ${digest.time} 发当天的消息简报` },
      FOLLOW_UP_RULE_VIEW,
    ],
    shared,
    ...(deleted.length > 0 && { recently_deleted: deleted }),
  };
}

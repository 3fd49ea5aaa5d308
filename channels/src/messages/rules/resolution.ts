import type { RuleHit, TriageVerdict } from "../message.ts";
import { isDestination, type DestinationAction, type MessageRule, type RuleAction } from "./rule.ts";

/** A rule, and how it came to hit. */
export interface FiredRule extends Omit<RuleHit, "rule_id"> {
  rule: MessageRule;
}

export interface FiredAction<Action> extends FiredRule {
  action: Action;
}

type ActionOf<Type extends RuleAction["type"]> = Extract<RuleAction, { type: Type }>;

/** What is to be done with one message. */
export interface RuleResolution {
  destination?: FiredAction<DestinationAction>;
  labels: string[];
  records: FiredAction<ActionOf<"record">>[];
  notifications: FiredAction<ActionOf<"notify">>[];
  digests: FiredAction<ActionOf<"digest">>[];
  draft?: FiredAction<ActionOf<"draft">>;
}

/** The rules that a verdict names, as far as they still exist. */
export function firedRules(hits: readonly RuleHit[], rules: readonly MessageRule[]): FiredRule[] {
  return hits.flatMap(({ rule_id, ...how }) => {
    const rule = rules.find(({ id }) => id === rule_id);
    return rule ? { rule, ...how } : [];
  });
}

/**
 * Of several rules the first in the list gives the destination and the draft. Each sink and each person is served once.
 * @param mayRedirect False when what a person taught about the sender has already said where the message goes.
 */
export function resolveRuleActions(fired: readonly FiredRule[], mayRedirect = true): RuleResolution {
  const all = fired
    .toSorted((a, b) => a.rule.order - b.rule.order)
    .flatMap((hit) => hit.rule.actions.map((action) => ({ ...hit, action })));
  const ofType = <Type extends RuleAction["type"]>(type: Type) =>
    all.filter((entry): entry is FiredAction<ActionOf<Type>> => entry.action.type === type);
  const destination = all.find((entry): entry is FiredAction<DestinationAction> => isDestination(entry.action));
  const [draft] = ofType("draft");
  return {
    ...(mayRedirect && destination && { destination }),
    labels: [...new Set(ofType("label").map(({ action }) => action.label))],
    records: firstBy(ofType("record"), ({ action }) => action.sink_id ?? action.sink_name),
    notifications: firstBy(ofType("notify"), ({ action, rule }) => action.person_id ?? rule.by),
    digests: firstBy(ofType("digest"), ({ rule }) => rule.id),
    ...(draft && { draft }),
  };
}

/** What the rules that a verdict names ask for. */
export function actionsOfVerdict(verdict: TriageVerdict, rules: readonly MessageRule[]): RuleResolution {
  return resolveRuleActions(firedRules(verdict.rule_hits ?? [], rules), verdict.kind_by !== "sender_rule");
}

/** Whether somebody will read the message's summary, so that it is worth a model call of its own. */
export function ruleConsumesSummary(verdict: TriageVerdict, rules: readonly MessageRule[]): boolean {
  const { destination, records, notifications, digests } = actionsOfVerdict(verdict, rules);
  return destination?.action.type === "hand_to" || [records, notifications, digests].some(({ length }) => length > 0);
}

function firstBy<Item>(items: readonly Item[], keyOf: (item: Item) => string | undefined): Item[] {
  return items.filter((item, place) => items.findIndex((other) => keyOf(other) === keyOf(item)) === place);
}

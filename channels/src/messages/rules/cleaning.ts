/*
 * Turns untyped rule input into conditions and actions of known shape. sanitizeRuleDraft sends
 * each part through its own cleaner. The cleaners of conditions and actions return undefined for
 * what they can't use, and flatMap drops those entries instead of refusing the whole draft. Only a
 * draft left without conditions or without actions is refused. The context says which positions
 * and sinks exist, so that actions can be checked against them or bound to them.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import { listOf, recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { isMessageKind } from "../kinds.ts";
import {
  isDestination,
  type RecordAction,
  type RuleAction,
  type RuleCondition,
  type RuleContext,
  type RuleDraft,
  type RuleScope,
  type RuleWhen,
} from "./rule.ts";
import { normalizeSenderPattern } from "./senders.ts";
import { whenZh } from "./wording.ts";

const MAX_CONDITIONS = 12;
const MAX_NAME = 40;

/** What is valid of a draft that a model or a person wrote. Nothing when no condition or no action is. */
export function sanitizeRuleDraft(raw: unknown, origin_text: string, context: RuleContext = {}): RuleDraft | undefined {
  const draft = recordOf(raw);
  // A draft may also carry match, conditions and except at its top level, without a when around
  // them.
  const when = cleanWhen(draft.when ?? draft);
  const valid = listOf(draft.actions).flatMap((action) => cleanAction(action, context) ?? []);
  // The first destination stays and later ones fall out, so a rule has at most one: hand_to,
  // notice, label becomes hand_to, label.
  const destination = valid.find(isDestination);
  const actions = valid.filter((action) => !isDestination(action) || action === destination);
  if (when.conditions.length === 0 || actions.length === 0) return undefined;
  return {
    name: trimmed(draft.name, MAX_NAME) || defaultRuleName(when),
    scope: cleanScope(draft.scope),
    when,
    actions,
    origin_text: trimmed(origin_text, 1000),
  };
}

export function cleanWhen(raw: unknown): RuleWhen {
  const when = recordOf(raw);
  // Bad entries go before the cut to MAX_CONDITIONS, so they take up none of the 12 places.
  const conditions = listOf(when.conditions).flatMap((condition) => cleanCondition(condition) ?? []);
  // Normalised before the Set, so that two spellings with the same normal form count once.
  const except = [...new Set(textsOf(when.except).map(normalizeSenderPattern))].filter(Boolean);
  return {
    match: when.match === "any" ? "any" : "all",
    conditions: conditions.slice(0, MAX_CONDITIONS),
    ...(except.length > 0 && { except }),
  };
}

export function cleanCondition(raw: unknown): RuleCondition | undefined {
  const { type, value } = recordOf(raw);
  switch (type) {
    case "from": {
      const pattern = normalizeSenderPattern(textOf(value));
      return pattern ? { type, value: pattern } : undefined;
    }
    case "to_account":
    case "subject_has":
    case "body_has":
    case "ai": {
      const text = trimmed(value, 300);
      return text ? { type, value: text } : undefined;
    }
    case "kind":
      return isMessageKind(value) ? { type, value } : undefined;
    case "source":
      return value === "email" || value === "chat" ? { type, value } : undefined;
    case "has_attachment":
      // Tested by type and not by truth, since false is a real condition: it fits mails without
      // attachments.
      return typeof value === "boolean" ? { type, value } : undefined;
    default:
      return undefined;
  }
}

export function cleanAction(raw: unknown, context: RuleContext = {}): RuleAction | undefined {
  const { type, ...fields } = recordOf(raw);
  switch (type) {
    case "hand_to": {
      const position_id = trimmed(fields.position_id);
      // Without a positions list any id passes; with an empty list none does.
      const isKnown = context.positions?.some(({ id }) => id === position_id) ?? true;
      return position_id && isKnown ? { type, position_id } : undefined;
    }
    case "notice":
    case "digest":
      return { type };
    case "label": {
      const label = trimmed(fields.label, 40);
      return label ? { type, label } : undefined;
    }
    case "record":
      return bindSink({ type, sink_id: trimmed(fields.sink_id), sink_name: trimmed(fields.sink_name, 60) }, context);
    case "notify": {
      const person_id = trimmed(fields.person_id);
      return { type, ...(person_id && { person_id }) };
    }
    case "draft": {
      const instruction = trimmed(fields.instruction, 200);
      return { type, ...(instruction && { instruction }) };
    }
    default:
      return undefined;
  }
}

/** An action that fits no sink keeps the name that was wanted, so that it can be bound once there is such a sink. */
export function bindSink({ type, sink_id, sink_name = "" }: RecordAction, { sinks = [] }: RuleContext): RecordAction {
  // The id wins over the name. An id that fits no sink is not kept in the result.
  const sink = sinks.find(({ id }) => id === sink_id) ?? sinkNamed(sink_name.toLowerCase(), sinks);
  if (sink) return { type, sink_id: sink.id, sink_name: sink.name || sink_name };
  return { type, ...(sink_name && { sink_name }) };
}

function sinkNamed(wanted: string, sinks: NonNullable<RuleContext["sinks"]>): (typeof sinks)[number] | undefined {
  // With no name to go by, a sink is chosen only when it is the only one.
  if (wanted === "") return sinks.length === 1 ? sinks[0] : undefined;
  // An unnamed sink has to be kept out, since every string includes the empty one.
  const overlaps = (name: string): boolean => name !== "" && (name.includes(wanted) || wanted.includes(name));
  // An exact name beats an overlap earlier in the list: "orders" picks "Orders" even when "Orders
  // 2024" stands before it.
  return (
    sinks.find(({ name }) => name.toLowerCase() === wanted) ?? sinks.find(({ name }) => overlaps(name.toLowerCase()))
  );
}

function cleanScope(raw: unknown): RuleScope {
  const scope = recordOf(raw);
  if (scope.kind !== "personal") return { kind: "brand" };
  // In lower case because ruleInScope compares it with the mailbox's address in lower case.
  const account = trimmed(scope.account, 300).toLowerCase();
  return { kind: "personal", ...(account && { account }) };
}

export function defaultRuleName(when: RuleWhen): string {
  return cutText(whenZh(when), MAX_NAME);
}

function trimmed(value: unknown, most = Infinity): string {
  return cutText(textOf(value).trim(), most);
}

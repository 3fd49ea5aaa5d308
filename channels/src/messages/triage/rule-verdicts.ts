/*
 * Builds the verdicts that need no model: for fixed message rules, taught senders, automatic
 * replies, and mail for which the model is halted or gave nothing. Each starts from
 * `plainVerdict`, which leaves the mail in the inbox with full confidence, and overrides what it
 * knows better. Routes taken from a rule or a kind pass through `allowRoute`, so a desk that isn't
 * enabled becomes "inbox".
 */
import { cutCharacters } from "@plenvaro/contracts/cut-text";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import {
  DESK_ROUTES,
  isNoticeKind,
  kindOfLabels,
  kindOfRoute,
  POSITION_OF_ROUTE,
  positionForKind,
  type MessageKind,
  type MessageRoute,
} from "../kinds.ts";
import type { TriageVerdict } from "../message.ts";
import { ruleHitsOf } from "../rules/evaluation.ts";
import { firedRules } from "../rules/resolution.ts";
import type { SenderRule } from "../rules/senders.ts";
import { allowRoute, type TriageContext, type TriageInput } from "./input.ts";
import { bounceOf, isAutomatedMail, systemMailOf } from "./machine-mail.ts";
import { INQUIRY_TERMS, PARTNERSHIP_TERMS, SUPPORT_TERMS, termsIn } from "./words.ts";

const SUMMARY_CHARS = 60;

/**
 * The order is a ranking: a mail with both "refund" and "wholesale" is "after_sales".
 */
const TERMS_BY_KIND = [
  ["after_sales", SUPPORT_TERMS],
  ["inquiry", INQUIRY_TERMS],
  ["partnership", PARTNERSHIP_TERMS],
] as const;

/** One short line. */
export function clip(text: string): string {
  const line = singleSpaced(text);
  // 60 characters stay as they are; 61 are cut to 59 plus the ellipsis, which is 60 again.
  return cutCharacters(line, SUMMARY_CHARS) === line ? line : `${cutCharacters(line, SUMMARY_CHARS - 1)}…`;
}

export function kindOfWords({
  subject = "",
  text,
}: {
  subject?: string;
  text: string;
}): { kind: MessageKind; terms: string[] } | undefined {
  const words = `${subject}\n${text}`.toLowerCase();
  return TERMS_BY_KIND.values()
    .map(([kind, table]) => ({ kind, terms: termsIn(words, table) }))
    .find(({ terms }) => terms.length > 0);
}

/** For a mail whose destination a message rule has decided by its fixed conditions. */
export function ruleOnlyVerdict(input: TriageInput, context: TriageContext): TriageVerdict {
  const { messageRules = [] } = context;
  // The first value of the first kind condition among the fired rules becomes the kind. The route
  // stays "inbox" here, since the rule's actions are carried out by the caller.
  const [kind] = firedRules(ruleHitsOf(messageRules, input), messageRules)
    .flatMap(({ rule }) => rule.when.conditions)
    .flatMap(({ type, value }) => (type === "kind" ? value : []));
  return {
    ...plainVerdict(input, context, "消息规则（写死条件）命中，没问模型"),
    summary: clip(input.subject) || "按消息规则处理",
    kind: kind ?? "personal_other",
    kind_confidence: kind ? 1 : 0.6,
  };
}

/**
 * An explicit route wins over the desk of the taught position, and that over the desk of the kind.
 * A position without a desk still survives as `suggested_position`. Naming a position also asks
 * for a reply, even for a notice kind.
 */
export function senderRuleVerdict(input: TriageInput, context: TriageContext, rule: SenderRule): TriageVerdict {
  const { labels = [], position_id } = rule;
  const kind = rule.kind ?? kindOfRoute(rule.route) ?? kindOfLabels(labels) ?? "personal_other";
  return {
    ...plainVerdict(input, context, "按你教过的发件人规则分的，没问模型"),
    route: allowRoute(rule.route ?? (position_id ? deskOf(position_id) : deskOf(positionForKind(kind))), context),
    labels: [...labels],
    needs_reply: position_id !== undefined || !isNoticeKind(kind),
    kind,
    kind_by: "sender_rule",
    ...(position_id && { suggested_position: position_id }),
  };
}

/**
 * For a bounce or an automatic reply, which no desk may answer. A noreply address alone doesn't make one: shops forward
 * their customers' questions from such addresses.
 */
export function automaticReplyVerdict(input: TriageInput, context: TriageContext): TriageVerdict | undefined {
  const auto = systemMailOf(input);
  if (!auto || auto.signals.every((signal) => signal === "system-sender")) return undefined;
  // A hard bounce gets normal priority, while a soft bounce or an automatic reply gets low.
  const bounce = auto.kind === "bounce" ? bounceOf(input) : undefined;
  const reason = auto.kind === "bounce" ? "退信，没问模型" : "自动回复，没问模型";
  return {
    ...plainVerdict(input, context, reason),
    needs_reply: false,
    priority: bounce?.hard ? "normal" : "low",
    kind: "billing_system",
  };
}

/** Without the model. Words are too weak to move a mail, so at most a desk is suggested. */
export function triageFallback(input: TriageInput, context: TriageContext): TriageVerdict {
  const sign = isAutomatedMail(input);
  // Words aren't searched in mail from a program, so a newsletter that mentions a refund doesn't
  // become "after_sales".
  const found = sign ? undefined : kindOfWords(input);
  // Relies on the wording of the signs: "List-Id" or "Precedence: bulk" leads to "marketing",
  // "Auto-Submitted" or a noreply sender to "billing_system".
  const isList = sign !== undefined && /^(?:List|Precedence)/.test(sign);
  const kind = found?.kind ?? (isList ? "marketing" : sign ? "billing_system" : "personal_other");
  const desk = allowRoute(deskOf(positionForKind(kind)), context);
  // Both values lie below `TRIAGE_CONFIDENCE_FLOOR` (0.6), in keeping with a desk that is only
  // suggested.
  const confidence = found || sign ? 0.5 : 0.3;
  const verdict = plainVerdict(
    input,
    context,
    context.model_halted ? "模型已急停，只按词面分拣" : "模型没给出结果，只按词面分拣",
  );
  if (sign) verdict.reasons.push(`机器发的信（${sign}）`);
  if (found) verdict.reasons.push(`信里有「${found.terms.slice(0, 3).join("、")}」`);
  return {
    ...verdict,
    ...(desk !== "inbox" && { suggested_route: desk }),
    needs_reply: !sign,
    confidence,
    by: "fallback",
    kind,
    kind_confidence: confidence,
  };
}

/**
 * Sets no kind, so the callers have to. `reasons` is a new array on each call, which lets
 * `triageFallback` push to it.
 */
function plainVerdict({ subject }: TriageInput, { at }: TriageContext, reason: string): TriageVerdict {
  return {
    route: "inbox",
    labels: [],
    needs_reply: true,
    priority: "normal",
    summary: clip(subject),
    confidence: 1,
    by: "rule",
    reasons: [reason],
    at,
    kind_by: "rule",
    kind_confidence: 1,
  };
}

/**
 * Undefined for a position that has no desk; `allowRoute` turns that into "inbox".
 */
function deskOf(position_id: string | undefined): MessageRoute | undefined {
  return DESK_ROUTES.find((route) => POSITION_OF_ROUTE[route] === position_id);
}

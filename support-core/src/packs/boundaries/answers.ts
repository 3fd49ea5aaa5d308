/*
 * Handles the merchant's answers to the open policy questions of the registry. An answer is
 * checked against its boundary, turned into a policy record to be kept, and later written into a
 * prompt as one line for each decided boundary. `boundaryTriggered` stands apart from that path
 * and tells whether a case touches a boundary at all.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import type { AnsweredPolicy, BoundaryAnswer, SupportBoundary } from "../boundary.ts";
import { SUPPORT_BOUNDARIES } from "./registry.ts";

export const MAX_CUSTOM_ANSWER_CHARS = 500;

/**
 * Tells the model that these are facts the merchant has settled, and that they outrank crawled
 * policy pages and the knowledge base.
 */
const BLOCK_HEAD =
  "商户已确认的业务边界（这些是商户明确拍板的事实，优先级高于爬取到的政策页；如与知识库冲突，以本块为准）：";

/** What is known of a customer's message. `risk_terms` are words of the fixed risk list, never the customer's own. */
export interface BoundaryCase {
  classification: { intent?: string };
  risk_terms: readonly string[];
}

export type AnswerCheck = { ok: true } | { ok: false; code: "unknown_boundary" | "unknown_option" | "invalid_answer" };

export interface AnswerContext {
  by: string;
  at: string;
  source?: string;
  approval_item_id?: string;
}

/** Whether the case touches what this boundary decides. */
export function boundaryTriggered(
  { wiring, applies_when }: SupportBoundary,
  { classification, risk_terms }: BoundaryCase,
  change_kinds: readonly string[] = [],
  l3_categories: readonly string[] = [],
): boolean {
  if (wiring !== "enforced") return false;
  const { intent } = classification;
  // One common entry in one of the four lists is enough. A list that the boundary leaves out
  // matches nothing.
  return (
    (intent !== undefined && (applies_when.intents ?? []).includes(intent)) ||
    haveCommon(applies_when.risk_terms, risk_terms) ||
    haveCommon(applies_when.change_kinds, change_kinds) ||
    haveCommon(applies_when.l3_categories, l3_categories)
  );
}

export function validateBoundaryAnswer(
  boundary_id: string,
  answer: BoundaryAnswer,
  registry: readonly SupportBoundary[] = SUPPORT_BOUNDARIES,
): AnswerCheck {
  const boundary = registry.find(({ id }) => id === boundary_id);
  // This comes before the kinds of answer, so even a refusal to answer needs a boundary that
  // exists.
  if (!boundary) return { ok: false, code: "unknown_boundary" };
  if (answer.kind === "decline") return { ok: true };
  if (answer.kind === "option") {
    const isOffered = boundary.options.some(({ id }) => id === answer.option_id);
    return isOffered ? { ok: true } : { ok: false, code: "unknown_option" };
  }
  const { length } = answer.text.trim();
  return length > 0 && length <= MAX_CUSTOM_ANSWER_CHARS ? { ok: true } : { ok: false, code: "invalid_answer" };
}

/** What is to be kept of an answer: nothing where the merchant declined, or where it is no answer. */
export function answerBoundary(
  boundary_id: string,
  answer: BoundaryAnswer,
  { by, at, source = "approval", approval_item_id }: AnswerContext,
  registry: readonly SupportBoundary[] = SUPPORT_BOUNDARIES,
): AnsweredPolicy | undefined {
  const boundary = registry.find(({ id }) => id === boundary_id);
  // Declining is a valid answer, so the check would let it pass; it has to be sorted out
  // separately because there is nothing to keep.
  if (!boundary || answer.kind === "decline" || !validateBoundaryAnswer(boundary_id, answer, registry).ok) {
    return undefined;
  }
  const option = answer.kind === "option" ? boundary.options.find(({ id }) => id === answer.option_id) : undefined;
  const text = answer.kind === "text" ? answer.text.trim() : "";
  // The option's value is cloned, so that a later change to the kept policy can't reach the shared
  // registry.
  return {
    boundary_id,
    ...(option && { option_id: option.id }),
    value: option ? structuredClone(option.value) : { text },
    statement: `${boundary.label}：${option?.label ?? text}`,
    answered_by: by,
    answered_at: at,
    source,
    ...(approval_item_id !== undefined && { approval_item_id }),
  };
}

/** For a prompt: what the merchant has decided, in the registry's order. */
export function answeredBoundariesBlock(
  policies: readonly AnsweredPolicy[],
  registry: readonly SupportBoundary[] = SUPPORT_BOUNDARIES,
): string | undefined {
  const lines = registry.flatMap(({ id, label }) => {
    const statement = policies.find(({ boundary_id }) => boundary_id === id)?.statement ?? "";
    // The label comes fresh from the registry, so the stored one is cut off: "Returns：30 days"
    // leaves "30 days". Without a colon `indexOf` gives -1, and the whole statement stays.
    const answer = singleSpaced(statement.slice(statement.indexOf("：") + 1));
    return answer === "" ? [] : [`- ${label}：${answer}`];
  });
  return lines.length > 0 ? [BLOCK_HEAD, ...lines].join("\n") : undefined;
}

function haveCommon(ours: readonly string[] | undefined, theirs: readonly string[]): boolean {
  return (ours ?? []).some((one) => theirs.includes(one));
}

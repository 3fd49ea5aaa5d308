import type { ContentRow } from "@plenvaro/contracts/content";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { ClassifierRule, Vertical } from "../vertical-pack.ts";

/** One thing about how the support of a brand speaks. */
export interface PersonaRow extends ContentRow {
  field: "name" | "line" | "waiting_note";
  text: string;
}

/** One rule for replies. It has its text, or takes that of the row with the same id in another vertical. */
export interface RuleRow extends ContentRow {
  set: "chat" | "chat_boundary" | "email_agent" | "email_rewrite" | "triage_scope";
  text?: string;
  same_as?: Vertical;
}

/** What customers want, and what the chat asks or says about it. */
export type IntentRow = ContentRow &
  (
    | { kind: "label"; intent: string; text: string }
    | ({ kind: "classifier" } & ClassifierRule)
    | { kind: "opening"; text: string }
    | { kind: "next_question"; text: string }
    | { kind: "handoff_en"; text: string }
    | { kind: "missing_info"; label: string; label_en: string }
  );

// A content update may bring any rows. One that fails its test leaves the whole table as it ships.

const RULE_SETS = new Set<unknown>(["chat", "chat_boundary", "email_agent", "email_rewrite", "triage_scope"]);

export function isPersonaRow(row: unknown): boolean {
  return isRecord(row) && ["name", "line", "waiting_note"].includes(String(row.field)) && isText(row.text);
}

export function isRuleRow(row: unknown): boolean {
  if (!isRecord(row) || !RULE_SETS.has(row.set)) return false;
  return isText(row.text) || (row.text === undefined && (row.same_as === "goods" || row.same_as === "digital"));
}

export function isIntentRow(row: unknown): boolean {
  if (!isRecord(row)) return false;
  switch (row.kind) {
    case "label":
      return isText(row.intent) && isText(row.text);
    case "classifier":
      return isClassifierRule(row);
    case "missing_info":
      return isText(row.label) && isText(row.label_en);
    default:
      return ["opening", "next_question", "handoff_en"].includes(String(row.kind)) && isText(row.text);
  }
}

function isClassifierRule({
  intent,
  confidence,
  risk,
  reason,
  terms,
  sub_intent,
  risk_escalation,
}: object & {
  [field: string]: unknown;
}): boolean {
  const isPart = (part: unknown) => part === undefined || (isRecord(part) && isTexts(part.terms));
  return (
    [intent, reason].every(isText) &&
    Number.isFinite(confidence) &&
    ["low", "medium", "high"].includes(String(risk)) &&
    isTexts(terms) &&
    isPart(sub_intent) &&
    isPart(risk_escalation)
  );
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

function isTexts(value: unknown): boolean {
  return Array.isArray(value) && value.every(isText);
}

import { scrubInbound, type ApprovalInput, type JsonValue } from "@plenvaro/contracts";
import { isKnownKind } from "./cards.ts";
import { snapshotPayload } from "../execution/execution-snapshot.ts";
import { hasReadableHold } from "./hold-time.ts";
import { recordOf, wordingOf } from "./payload.ts";

export interface Precheck {
  /** The outcome of each check. One that says "block" stops the proposal, one that says "review" wants a person. */
  precheck: Record<string, string>;
  /** What a person gets to see where the text holds sensitive values. */
  redaction_preview?: JsonValue;
  /** Whether the draft can do without a person. Nothing where there is no draft. */
  autonomous?: boolean;
}

/** A text, and the redaction rules that it matches. */
interface Finding {
  text: string;
  rules: string[];
}

/** The rules that block. A signed token only asks for review, since many an ordinary link holds one. */
const KEYS = ["private_key", "service_token"];

/** Members that name records and recipients. Their long numbers are no account numbers. */
const IDENTIFIER = /(?:^|_)ids?$|^(?:to|cc|bcc|from|in_reply_to|references)$/;

/** Which kinds of secrets and sensitive values stand in the texts of a payload that is about to leave. */
export function scanSecrets(payload: JsonValue): string[] {
  return [...new Set(findingsIn(payload).flatMap(({ rules }) => rules))];
}

export function runPrecheck({ kind, payload }: Pick<ApprovalInput, "kind" | "payload">): Precheck {
  if (kind === "staged_change") return precheckChange(payload);
  if (kind === "instruction_rule") return precheckRule(payload);
  if (kind !== "outbound_draft") return { precheck: isKnownKind(kind) ? {} : { kind: "review" } };
  const findings = findingsIn(payload);
  const precheck = {
    secrets: findings.some(isKey) ? "block" : findings.length > 0 ? "review" : "pass",
    text: wordsOf(payload).join("").trim() === "" ? "empty" : "pass",
    hold_until: hasReadableHold(payload) ? "pass" : "block",
  };
  return {
    precheck,
    autonomous: Object.values(precheck).every((outcome) => outcome === "pass"),
    ...(findings.length > 0 && { redaction_preview: previewOf(payload, findings) }),
  };
}

export function isBlocked({ precheck }: Precheck): boolean {
  return Object.values(precheck).includes("block");
}

/** Of a change only `after` leaves: one that takes a key out of a record has it in `before`. */
function precheckChange(payload: JsonValue): Precheck {
  const hasKey = findingsIn(recordOf(payload)?.after ?? null).some(isKey);
  return {
    precheck: { ...(hasKey && { secrets: "block" }), ...(!hasReadableHold(payload) && { hold_until: "block" }) },
  };
}

/** A rule stands in the prompt of every later run of its role. Only a person approves one. */
function precheckRule(payload: JsonValue): Precheck {
  const hasKey = findingsIn(recordOf(payload)?.rule ?? null).some(isKey);
  return { precheck: { kind: "review", ...(hasKey && { secrets: "block" }) } };
}

function findingsIn(payload: JsonValue): Finding[] {
  return textsIn(snapshotPayload(payload))
    .map((text) => ({ text, rules: scrubInbound(text).rules }))
    .filter(({ rules }) => rules.length > 0);
}

/** Payloads belong to the features, so any text in one may be what leaves. */
function textsIn(value: JsonValue | undefined): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return Object.entries(recordOf(value) ?? {}).flatMap(([name, member]) =>
    IDENTIFIER.test(name) ? [] : textsIn(member),
  );
}

function isKey({ rules }: Finding): boolean {
  return rules.some((rule) => KEYS.includes(rule));
}

/** The words of the message and every other text with a finding, masked. */
function previewOf(payload: JsonValue, findings: readonly Finding[]): string {
  const texts = new Set([...wordsOf(payload), ...findings.map(({ text }) => text)]);
  return [...texts].map((text) => scrubInbound(text).text).join("\n");
}

function wordsOf(payload: JsonValue): string[] {
  const record = recordOf(payload);
  return [record?.title, recordOf(record?.body)?.subject, wordingOf(payload)].filter(
    (text) => typeof text === "string",
  );
}

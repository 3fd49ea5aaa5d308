import { scrubInbound, type ApprovalInput, type JsonValue } from "@plenvaro/contracts";
import { isKnownKind } from "./cards.ts";
import { recordOf, wordingOf } from "./payload.ts";

export interface Precheck {
  /** The outcome of each check. One that says "block" stops the proposal, one that says "review" wants a person. */
  precheck: Record<string, string>;
  /** What a person gets to see where the text holds sensitive values. */
  redaction_preview?: JsonValue;
  /** Whether the draft can do without a person. Nothing where there is no draft. */
  autonomous?: boolean;
}

/** Credentials that open something. A signed token also stands in many an ordinary link. */
const KEYS = ["private_key", "service_token"];

/** Which kinds of secrets and sensitive values stand in a text that is about to leave. */
export function scanSecrets(payload: JsonValue): string[] {
  return scrubInbound(outgoingText(payload)).rules;
}

export function runPrecheck({ kind, payload }: Pick<ApprovalInput, "kind" | "payload">): Precheck {
  if (kind !== "outbound_draft") return { precheck: isKnownKind(kind) ? {} : { kind: "review" } };
  const found = scanSecrets(payload);
  const precheck = {
    secrets: found.some((rule) => KEYS.includes(rule)) ? "block" : found.length > 0 ? "review" : "pass",
    text: outgoingText(payload).trim() === "" ? "empty" : "pass",
    hold_until: hasReadableHold(payload) ? "pass" : "block",
  };
  return {
    precheck,
    autonomous: Object.values(precheck).every((outcome) => outcome === "pass"),
    ...(found.length > 0 && { redaction_preview: scrubInbound(outgoingText(payload)).text }),
  };
}

export function isBlocked({ precheck }: Precheck): boolean {
  return Object.values(precheck).includes("block");
}

/** A time that nobody can read would let the message leave at once. */
export function hasReadableHold(payload: JsonValue): boolean {
  const hold = recordOf(payload)?.hold_until;
  return hold === undefined || hold === null || (typeof hold === "string" && !Number.isNaN(Date.parse(hold)));
}

function outgoingText(payload: JsonValue): string {
  const record = recordOf(payload);
  const texts = [record?.title, recordOf(record?.body)?.subject, wordingOf(payload)];
  return texts.filter((text) => typeof text === "string").join("\n");
}

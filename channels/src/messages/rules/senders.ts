import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { MessageKind, MessageRoute } from "../kinds.ts";
import type { HitCounts } from "./hit-counts.ts";

/** What a person taught about one sender. That sender's mail is sorted without the model. */
export interface SenderRule extends HitCounts {
  id: string;
  /** An address, or "@" and a domain. */
  sender: string;
  /** Absent means "user". */
  source?: string;
  kind?: MessageKind;
  route?: MessageRoute;
  labels?: string[];
  position_id?: string;
  by?: string;
  created_at?: string;
}

/** Kept so that the deletion can be undone. */
export interface DeletedSenderRule {
  rule: SenderRule;
  deleted_by: string;
  deleted_at: string;
}

const PATTERN = /^(?:([^\s@]*)@)?([\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+)$/u;

/** The address, or "@" and the domain, in lower case. Empty for a text that is neither. */
export function normalizeSenderPattern(text: string): string {
  const [, local = "", domain] = PATTERN.exec(normalizeMailAddress(text)) ?? [];
  return domain ? `${local === "*" ? "" : local}@${domain}` : "";
}

/** A domain takes in its subdomains. */
export function senderMatches(pattern: string, address: string): boolean {
  const wanted = normalizeSenderPattern(pattern);
  const sender = address.trim().toLowerCase();
  if (wanted === "" || !sender.includes("@")) return false;
  if (!wanted.startsWith("@")) return wanted === sender;
  const domain = domainKeyOf(sender);
  return domain === wanted || domain.endsWith(`.${wanted.slice(1)}`);
}

/** The rule for the address, else the one for exactly its domain. */
export function matchSenderRule(rules: readonly SenderRule[], address: string): SenderRule | undefined {
  const sender = address.trim().toLowerCase();
  const ruleFor = (key: string) => rules.find((rule) => rule.sender.trim().toLowerCase() === key);
  return ruleFor(sender) ?? (sender.includes("@") ? ruleFor(domainKeyOf(sender)) : undefined);
}

function domainKeyOf(address: string): string {
  return address.slice(address.lastIndexOf("@"));
}

import { DAY_MS } from "@plenvaro/contracts/durations";
import { ChannelError } from "../delivery/channel-error.ts";
import { SYSTEM_LABELS } from "./labels.ts";

/** A mail as a search sees it. */
export interface SearchedMail {
  /** Ids of its labels. */
  labels: readonly string[];
  received_ms: number;
  /** The header, with its brackets. */
  message_id: string;
}

export interface SearchedMailbox {
  now_ms: number;
  /** The id of the label with that name. */
  labelNamed(name: string): string | undefined;
}

/**
 * Gmail's search, for those who stand in for it: as much of its language as this package speaks. Any other term is an
 * error, so that no search that Gmail would understand otherwise finds something by chance.
 */
export function gmailSearch(query: string, mailbox: SearchedMailbox): (mail: SearchedMail) => boolean {
  const terms = (query.match(/(?:[^\s"]|"[^"]*")+/g) ?? []).map((term) => matcherOf(term, mailbox));
  return (mail) => terms.every((matches) => matches(mail));
}

function matcherOf(term: string, mailbox: SearchedMailbox): (mail: SearchedMail) => boolean {
  if (term.startsWith("-")) {
    const matches = matcherOf(term.slice(1), mailbox);
    return (mail) => !matches(mail);
  }
  const [, operator, value = ""] = /^(\w+):"?([^"]*)"?$/.exec(term) ?? [];
  switch (operator) {
    case "in":
      return ({ labels }) => labels.includes(value === "drafts" ? "DRAFT" : value.toUpperCase());
    case "label":
      return ({ labels }) => labels.includes(mailbox.labelNamed(value) ?? "");
    case "after":
      return ({ received_ms }) => received_ms >= Number(value) * 1000;
    case "before":
      return ({ received_ms }) => received_ms < Number(value) * 1000;
    case "rfc822msgid":
      return ({ message_id }) => message_id === `<${value}>`;
  }
  if (term === "has:nouserlabels") return ({ labels }) => labels.every((label) => SYSTEM_LABELS.has(label));
  if (operator === "newer_than" && /^[1-9]\d*d$/.test(value)) {
    return ({ received_ms }) => received_ms > mailbox.now_ms - Number.parseInt(value, 10) * DAY_MS;
  }
  throw new ChannelError("invalid_input", `看不懂的 Gmail 搜索条件：${term}`);
}

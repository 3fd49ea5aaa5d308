/*
 * Turns a stored fact card into the flat record that a search result carries, with the statement
 * scrubbed and the provenance cut down to what a prompt needs. hitOf takes the card's own fields
 * and merges in the trust fields from buildProvenanceForPrompt, which can also be called alone.
 * Both only read the card and keep no state.
 */
import { scrubInbound } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import {
  type FactCard,
  type FactLayer,
  type FactSubject,
  type ProvenanceGrade,
  resolveProvenanceGrade,
} from "../cards/fact-card.ts";
import { present } from "../store-context.ts";

/** What a model is told about how far a card can be trusted. */
export interface PromptProvenance {
  /**
   * Null when the card has no web or document entry to take it from, or a blank ref there;
   * otherwise at most about 200 characters, so a cut one ends in "…" and can't be opened.
   */
  source_url: string | null;
  /** A date, or "unknown". */
  last_verified_at: string;
  verification: "fresh" | "stale";
  provenance: ProvenanceGrade;
}

export interface KnowledgeHit extends PromptProvenance {
  fact_card_id: string;
  /** Without the keys, card numbers and the like that an imported document may have held. */
  statement_redacted: string;
  layer: FactLayer;
  subject: FactSubject;
  /** The moment that a historical case describes. */
  as_of?: string;
  /**
   * Taken from the first provenance entry with a ref, of whatever kind, so it can differ from
   * source_url: with an email first and a document second, this is the email's ref and source_url
   * the document's.
   */
  source_ref?: string;
  source_locator?: string;
  /**
   * Up to three sources as kind and place, or "无出处" when no entry has a ref.
   */
  provenance_summary: string;
}

/**
 * Counted with the ellipsis: a longer ref is cut to 199 and "…" takes the last place.
 */
const MOST_URL_CHARS = 200;
/**
 * A kind that isn't listed here appears in the summary under its raw name.
 */
const SOURCE_NAMES = new Map([
  ["document", "文档"],
  ["web", "网页"],
  ["email", "邮件"],
  ["human", "人工"],
]);

export function buildProvenanceForPrompt(card: FactCard): PromptProvenance {
  // Emails and people are passed over, since their refs aren't places to open. The trim makes a
  // ref of blanks empty, which becomes null below.
  const url = card.provenance.find(({ source }) => source === "web" || source === "document")?.ref.trim() ?? "";
  // The date keeps the first 10 characters of the timestamp, the length of the sample date:
  // "2026-01-31T08:15:00Z" becomes "2026-01-31".
  return {
    source_url: url.length > MOST_URL_CHARS ? `${cutText(url, MOST_URL_CHARS - 1)}…` : url || null,
    last_verified_at: card.last_verified_at?.slice(0, "2026-01-31".length) ?? "unknown",
    verification: card.verification_state === "stale" ? "stale" : "fresh",
    provenance: resolveProvenanceGrade(card),
  };
}

export function hitOf(card: FactCard): KnowledgeHit {
  // Entries with a blank ref are dropped first, so that they neither use up one of the three
  // places in the summary nor become source_ref.
  const named = card.provenance.filter(({ ref }) => ref.trim() !== "");
  // The locator wins over the ref because it is the more exact place. An email with ref "m1" and a
  // document with ref "a.pdf" and locator "p. 3" give "邮件：m1；文档：p. 3".
  const summaries = named.map(({ source, ref, locator }) => `${SOURCE_NAMES.get(source) ?? source}：${locator || ref}`);
  return {
    fact_card_id: card.id,
    statement_redacted: scrubInbound(card.statement).text,
    layer: card.layer,
    subject: card.subject,
    provenance_summary: summaries.slice(0, 3).join("；") || "无出处",
    ...buildProvenanceForPrompt(card),
    ...present({ as_of: card.as_of, source_ref: named[0]?.ref, source_locator: named[0]?.locator }),
  };
}

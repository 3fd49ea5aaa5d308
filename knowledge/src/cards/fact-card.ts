import type { JsonObject } from "@plenvaro/contracts";
import { hasCommitment } from "@plenvaro/contracts/text";
import type { RangeRef } from "@plenvaro/data/access";
import type { Sensitivity } from "@plenvaro/data/sensitivity";
import type { FactFingerprint } from "../fingerprints/fingerprint.ts";

/** "policy": what the brand commits itself to. "phrasing": how it says things. "historical_case": what once was true. */
export type FactLayer = "fact" | "policy" | "phrasing" | "historical_case";
export type FactStatus = "proposed" | "active" | "retired";
export type SalesStage = "presales" | "postsales" | "both";

/** "stale": its source has changed in a way that matters. "quarantined": a person has set it aside as doubtful. */
export type VerificationState = "fresh" | "stale" | "quarantined";
export type ProvenanceGrade = "tracked" | "cited" | "unverified";

export interface FactSubject {
  type: string;
  id?: string;
  /** The card's title. Cards with the same one speak of the same thing. */
  key: string;
}

export interface Provenance {
  /** "document", "web", "email", "human" and others. */
  source: string;
  ref: string;
  /** Where in the source. */
  locator?: string;
  quote?: string;
  at: string;
}

/** A lesson that a person taught while revising a draft, on its way to becoming knowledge. */
export interface StagedRecord {
  kind: "rule" | "fact";
  scope: "similar_cases" | "single_reply";
  /** The person's own words. */
  said: string;
  at: string;
  product?: string;
  channel?: string;
  role_id?: string;
  /** The draft card on which it was taught. */
  taught_on?: { card_id: string; label?: string };
  /** The drafts that used it, newest last. */
  used: { card_id: string; at: string; outcome?: "approved" | "revised" | "dropped" }[];
  promoted_at?: string;
  superseded_at?: string;
  superseded_by?: string;
}

/** What a writer says of a new card. */
export interface FactProposal {
  layer: FactLayer;
  domain: string;
  /** Empty for a card of the whole brand. */
  scope: readonly RangeRef[];
  sensitivity: Sensitivity;
  subject: FactSubject;
  statement: string;
  structured?: JsonObject;
  provenance: readonly Provenance[];
  confidence: { value: number; state: "verified" | "probable" | "unverified" };
  /** Both values are kept, and neither overwrites the other. */
  conflicts?: readonly { with: string; note: string }[];
  valid: { from?: string; until?: string };
  /** The moment that a historical case describes. */
  as_of?: string;
  /** The layer that it had before it became a historical case. */
  downgraded_from?: FactLayer;
  stage?: SalesStage;
  fact_fingerprint?: FactFingerprint;
  verification_state?: VerificationState;
  source_content_hash?: string;
  source_changed_at?: string;
  /** "asset://" and an asset's id, or public URLs. */
  media?: readonly string[];
  last_verified_at?: string;
  staged?: StagedRecord;
  /** The person who answers for it. */
  owner: string;
  created_by: { kind: "person" | "agent"; id: string };
}

export interface FactCard extends FactProposal {
  id: string;
  schema_version: 1;
  workspace_id: string;
  /** Set while a person has switched it off, whatever its status. */
  disabled_at?: string;
  disabled_by?: string;
  usage: { recalled: number; cited: number; last_recalled_at?: string; drafts_edited_after_cite: number };
  status: FactStatus;
  created_at: string;
  updated_at: string;
}

export const MAX_STATEMENT_CHARS = 4000;

const CITABLE_SOURCES = new Set(["document", "web", "email"]);
const COMMITMENT_SUBJECTS = new Set(["pricing", "policy", "policies", "boundary", "boundaries"]);

export function resolveProvenanceGrade(card: Pick<FactCard, "source_content_hash" | "provenance">): ProvenanceGrade {
  if (card.source_content_hash) return "tracked";
  const isCited = card.provenance.some(({ source, ref }) => CITABLE_SOURCES.has(source) && ref.trim() !== "");
  return isCited ? "cited" : "unverified";
}

/** A downgraded one too, since one click makes it policy again. */
export function isPolicyCard({ layer, downgraded_from }: Pick<FactCard, "layer" | "downgraded_from">): boolean {
  return layer === "policy" || downgraded_from === "policy";
}

/** Replies repeat it word for word, and customers hold the brand to it. */
export function isCommitmentCard(card: Pick<FactCard, "layer" | "downgraded_from" | "subject" | "statement">): boolean {
  return isPolicyCard(card) || COMMITMENT_SUBJECTS.has(card.subject.type) || hasCommitment(card.statement);
}

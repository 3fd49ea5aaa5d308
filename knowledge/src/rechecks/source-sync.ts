import { createHash } from "node:crypto";
import type { FactCard } from "../cards/fact-card.ts";
import {
  currentFingerprint,
  diffFactFingerprints,
  extractFactFingerprint,
  type FactFingerprint,
  type FingerprintDifference,
} from "../fingerprints/fingerprint.ts";
import type { KnowledgeSource } from "../intake/source-rows.ts";

export interface SyncDecision {
  card_id: string;
  /** "stale": a fact that the card relies on is no longer in the source. */
  action: "stale" | "refresh";
  verdict: FingerprintDifference;
  /** The facts of the card, and those of the new content. */
  before: FactFingerprint;
  after: FactFingerprint;
}

export interface SourceSyncPlan {
  content_hash: string;
  changed: boolean;
  first_sync: boolean;
  decisions: SyncDecision[];
}

interface SourceReading {
  source: Pick<KnowledgeSource, "last_content_hash">;
  content: string;
  cards: readonly FactCard[];
}

/** The hash that a source and its cards record. Other line ends or indentation are no change. */
export function contentHash(content: string): string {
  return createHash("sha256").update(content.replace(/\s+/g, " ").trim()).digest("hex");
}

/** New facts elsewhere in a document make no card stale: only the loss of one that the card itself states does. */
export function planSourceSync({ source, content, cards }: SourceReading): SourceSyncPlan {
  const content_hash = contentHash(content);
  const first_sync = !source.last_content_hash;
  const changed = content_hash !== source.last_content_hash;
  if (first_sync || !changed) return { content_hash, changed, first_sync, decisions: [] };

  const after = extractFactFingerprint(content);
  const decisions = cards
    .filter(({ verification_state }) => verification_state !== "quarantined")
    .map((card): SyncDecision => {
      const before = currentFingerprint(card);
      const verdict = diffFactFingerprints(before, after, {
        restrict_to_before_categories: true,
        material_on: "removed_only",
      });
      return { card_id: card.id, action: verdict.material ? "stale" : "refresh", verdict, before, after };
    });
  return { content_hash, changed, first_sync, decisions };
}

/*
 * Turns entries read from a knowledge pack into card proposals, and tells in which file of a pack
 * a card belongs. On the way in, a commitment becomes a policy, and the entry's category and title
 * become the card's subject. On the way out, the layer is looked at first and the words of that
 * subject second, with the product overview as the last resort. Both functions are pure: who owns
 * the card and what time it is come in with the context.
 */
import type { FactCard, FactLayer, FactProposal } from "../../cards/fact-card.ts";
import { extractFactFingerprint } from "../../fingerprints/fingerprint.ts";
import { CONFIDENCE_VALUE, type KnowledgePackEntry } from "./read-pack.ts";

export interface PackContext extends Pick<FactProposal, "owner" | "scope"> {
  created_by_id: string;
  at: string;
}

const FILE_BY_LAYER: Partial<Record<FactLayer, string>> = {
  policy: "08-policies.md",
  phrasing: "07-faq.md",
  historical_case: "06-troubleshooting.md",
};
/**
 * The first match wins, so "API pricing" goes to the pricing file and not to integrations. The
 * patterns have no `i` flag and rely on words already in lower case.
 */
const FILE_BY_SUBJECT = [
  [/pricing|price|billing|定价|价格|账单/, "03-pricing-and-billing.md"],
  [/account|security|账号|安全/, "04-account-and-security.md"],
  [/integration|api|集成|对接/, "05-integrations.md"],
  [/boundary|boundaries|边界/, "09-boundaries.md"],
] as const;

export function packEntryToCard(entry: KnowledgePackEntry, context: PackContext): FactProposal {
  // Midnight UTC stands in for the missing time: 2024-05-01 becomes 2024-05-01T00:00:00.000Z.
  // Without a date this stays undefined, `valid` stays open, and the provenance takes the time of
  // the context instead.
  const verified = entry.last_verified && `${entry.last_verified}T00:00:00.000Z`;
  const at = verified ?? context.at;
  // An entry that names no sources has its own file as its source, so the provenance is never
  // empty.
  const refs = entry.source_paths.length > 0 ? entry.source_paths : [entry.file_path];
  return {
    layer: entry.commitment ? "policy" : "fact",
    domain: "knowledge",
    scope: context.scope,
    sensitivity: entry.audience === "internal" ? "internal" : "public",
    subject: { type: entry.category, key: entry.title },
    statement: entry.body,
    structured: { pack_slug: entry.slug, file_key: entry.file_key },
    provenance: refs.map((ref) => ({ source: "document", ref, at })),
    confidence: { value: entry.confidence ? CONFIDENCE_VALUE[entry.confidence] : 0.5, state: "unverified" },
    valid: verified ? { from: verified } : {},
    last_verified_at: verified,
    stage: entry.stage,
    fact_fingerprint: extractFactFingerprint(`${entry.title}\n\n${entry.body}`),
    verification_state: entry.verification,
    source_content_hash: entry.content_hash,
    owner: context.owner,
    created_by: { kind: "agent", id: context.created_by_id },
  };
}

/** The file of a pack in which a card belongs. */
export function packFileOf({ layer, subject }: Pick<FactCard, "layer" | "subject">): string {
  // The layer outranks the subject: a policy card about pricing goes to 08-policies.md.
  const words = `${subject.type} ${subject.key}`.toLowerCase();
  return (
    FILE_BY_LAYER[layer] ?? FILE_BY_SUBJECT.find(([pattern]) => pattern.test(words))?.[1] ?? "01-product-overview.md"
  );
}

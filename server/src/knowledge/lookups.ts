/*
 * Turns knowledge searches into answers for agents, for the assistant and for citation chips.
 * Agent searches go through layers in order of preference under the reader derived from the
 * request's actor; the assistant searches once per reader of the actor and merges the hits. Both
 * attach the caveat from `caveatOf`, so that dated or stale statements don't pass as current.
 * Names for chips skip the search and have a check of their own.
 */
import { type Actor, scrubInbound } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { sanitizeLabel } from "@plenvaro/contracts/text";
import { sensAtMost } from "@plenvaro/data/sensitivity";
import type { FactCard, FactLayer, Knowledge, KnowledgeHit } from "@plenvaro/knowledge";
import type { KnowledgeAccess } from "./access.ts";

/** How agents, the assistant and approval cards look into the knowledge base. */
export interface Lookups {
  searchFacts(call: ToolCall): ToolResult;
  /** The rules first, and then facts: an imported answer about returns is a policy in all but its layer. */
  searchPolicies(call: ToolCall): ToolResult;
  forAssistant(actor: Actor, question: string): { text: string; source: string }[];
  /** For the chip of a citation, which every position sees. */
  nameOf(card_id: string): string | undefined;
}

const MOST_HITS = 8;
const MOST_NAME_CHARS = 40;

export function createLookups({ store, retrieval }: Knowledge, access: KnowledgeAccess): Lookups {
  /** Asks one group of layers after the other, until there are enough hits. */
  function search({ input: { query }, request }: ToolCall, groups: readonly FactLayer[][]): ToolResult {
    if (typeof query !== "string" || query.trim() === "") return { status: "error", reason: "query 要写上想查什么。" };
    const actor = access.readerOf(request.actor);
    const hits: KnowledgeHit[] = [];
    // Each group gets only the room that is left: five hits from the first leave `k` at 3 for the
    // second, and eight leave it at 0. Hits of an earlier group therefore stay ahead of later
    // ones.
    for (const layers of groups)
      hits.push(...retrieval.search({ text: query, actor, layers, k: MOST_HITS - hits.length }).hits);
    return { status: "ok", data: { hits: hits.map(forModel) } };
  }

  return {
    searchFacts: (call) => search(call, [["fact", "policy", "phrasing"], ["historical_case"]]),
    searchPolicies: (call) => search(call, [["policy", "phrasing"], ["fact"]]),

    forAssistant(actor, text) {
      const hits = access
        .readersOf(actor)
        .flatMap((reader) => retrieval.search({ text, actor: reader, quiet: true }).hits);
      // Several readers can find the same card. The map keeps the place of its first hit and the
      // content of its last, so hits A, B, A leave A before B. The limit applies after this, so
      // repeats take up no room.
      const distinct = new Map(hits.map((hit) => [hit.fact_card_id, hit]));
      return [...distinct.values()].slice(0, MOST_HITS).map((hit) => ({
        text: caveatOf(hit) ? `${hit.statement_redacted}（${caveatOf(hit)}）` : hit.statement_redacted,
        source: hit.provenance_summary,
      }));
    },

    nameOf(card_id) {
      // This read takes no reader, so `isCommon` is what keeps restricted cards from showing their
      // statement to everyone.
      const card = store.getUnchecked(card_id);
      return card && isCommon(card) ? sanitizeLabel(scrubInbound(card.statement).text, MOST_NAME_CHARS) : undefined;
    },
  };
}

/**
 * Common means a general domain, no scope that narrows the audience, and a sensitivity of internal
 * at most. All three must hold.
 */
function isCommon({ domain, scope, sensitivity }: FactCard): boolean {
  return (domain === "knowledge" || domain === "company") && scope.length === 0 && sensAtMost(sensitivity, "internal");
}

function forModel(hit: KnowledgeHit) {
  const { fact_card_id: id, statement_redacted: statement, layer, source_url, last_verified_at } = hit;
  const { verification, provenance } = hit;
  const caveat = caveatOf(hit);
  return { id, statement, layer, source_url, last_verified_at, verification, provenance, ...(caveat && { caveat }) };
}

export function caveatOf({ as_of, verification }: KnowledgeHit): string | undefined {
  // A date outweighs staleness, so a hit has one caveat at most. The slice keeps the ten
  // characters of the date and drops the time.
  if (as_of !== undefined) return `这是 ${as_of.slice(0, "2026-01-31".length)} 时的情况，现在未必如此`;
  return verification === "stale" ? "它的出处已经改过，还没有人核对" : undefined;
}

/*
 * Fills a store with generated FAQ cards and times two kinds of search over them, each against the
 * plain database work beneath it. Lexical search is set against a full-text query, context search
 * against reading the card rows and parsing their JSON. Floor and work share one database, so both
 * see the same cards. Filling it and preparing the bare statements happen before the timing.
 */
import { openStore } from "@plenvaro/core";
import { createKnowledge, type KnowledgeActor } from "@plenvaro/knowledge";
import { KNOWLEDGE_MIGRATIONS } from "@plenvaro/knowledge/migrations";
import type { Measure } from "../measure.ts";

const TOPICS = [
  "warranty",
  "battery",
  "shipping",
  "returns",
  "material",
  "voltage",
  "cleaning",
  "bulb",
  "cable",
  "size",
];
/**
 * Two of the ten topics and one Chinese word. A fifth of the cards are about one of the topics,
 * and each 25th card has the Chinese word, so many cards match and ranking has real work to do.
 */
const QUESTION = "warranty battery 保修";

const actor: KnowledgeActor = {
  workspace_id: "w1",
  person_id: "p_1",
  assignment_id: "as_1",
  role_id: "support",
  ranges: [],
  grants: ["company", "knowledge", "product"].map((domain) => {
    return { domain, ops: ["read"], range: "workspace", max_sensitivity: "internal" };
  }),
};

function library(size: number) {
  const db = openStore("knowledge.sqlite", KNOWLEDGE_MIGRATIONS);
  const { store, retrieval } = createKnowledge({ db, workspace_id: actor.workspace_id });
  // One transaction for the whole library, so that thousands of cards don't each cost a commit.
  db.transaction(() => {
    for (let n = 0; n < size; n += 1) {
      // The remainder is always a valid index. The fallback just satisfies the type checker.
      const topic = TOPICS[n % TOPICS.length] ?? "";
      const { id } = store.propose({
        layer: "fact",
        domain: "knowledge",
        scope: [],
        sensitivity: "internal",
        subject: { type: "faq", key: `faq:${n}` },
        statement: `About the ${topic} of lamp L${n}: see the leaflet in the box. ${n % 25 === 0 ? "保修" : "详情"}请看说明书。`,
        structured: { product: `L${n}`, topic },
        provenance: [
          { source: "document", ref: "blob://faq.xlsx", locator: `row ${n}`, at: "2026-01-01T00:00:00.000Z" },
        ],
        confidence: { value: 0.7, state: "unverified" },
        valid: {},
        owner: actor.person_id,
        created_by: { kind: "agent", id: "import" },
      });
      // A card is first proposed and then activated under the id that the proposal returned.
      store.activate(id, actor.person_id);
    }
  });
  function search(mode: "lexical" | "context"): void {
    // A search without hits could be fast for the wrong reason, so it fails the run.
    if (retrieval.search({ text: QUESTION, actor, mode }).hits.length === 0) throw new Error("Nothing was found.");
  }
  return { db, search };
}

export const measures: Measure[] = [
  {
    name: "lexical search in 20,000 cards, against the bare FTS5 query with bm25",
    limit: 3,
    prepare() {
      const { db, search } = library(20_000);
      // FTS5 gives better matches a lower bm25 value, so the ascending order puts the best first.
      const bare = db.database.prepare(
        "SELECT rowid FROM fact_cards_fts WHERE fact_cards_fts MATCH ? ORDER BY bm25(fact_cards_fts) LIMIT 8",
      );
      // Becomes "ngram : (warranty OR battery OR 保修)": the search is limited to the column ngram,
      // and one of the words is enough for a match.
      const match = `ngram : (${QUESTION.replaceAll(" ", " OR ")})`;
      return { floor: () => bare.all(match), work: () => search("lexical"), end: () => db.close() };
    },
  },
  {
    name: "context search in 5,000 cards, against reading and parsing the same rows",
    limit: 3,
    prepare() {
      const { db, search } = library(5_000);
      const bare = db.database.prepare("SELECT * FROM fact_cards");
      const columns = ["scope_json", "structured_json", "provenance_json", "conflicts_json"];
      return {
        // A column that holds null passes as well: String makes it "null", which JSON.parse
        // accepts.
        floor: () => bare.all().map((row) => columns.map((column): unknown => JSON.parse(String(row[column])))),
        work: () => search("context"),
        end: () => db.close(),
      };
    },
  },
];

/*
 * Builds the knowledge services the tests run on: a migrated store, a clock that moves only when a
 * test sets it, a list of emitted events and a default fact proposal. A second workspace shares
 * the store and clock, so tests can check that brands stay apart.
 */
import { openStore } from "@plenvaro/core";
import { createKnowledge, type FactProposal, type KnowledgeActor, type KnowledgeEvent } from "../src/index.ts";
import { KNOWLEDGE_MIGRATIONS } from "../src/migrations.ts";

export const NOW = "2026-03-02T02:00:00.000Z";

/**
 * Reads up to "internal", the sensitivity fact() gives by default, and has no right to write.
 */
export const READER: KnowledgeActor = {
  workspace_id: "ws",
  person_id: "bo",
  assignment_id: "as_1",
  role_id: "support",
  ranges: [],
  grants: [{ domain: "knowledge", ops: ["read"], range: "workspace", max_sensitivity: "internal" }],
};

/**
 * Overrides are spread last and replace whole fields, so passing provenance drops the default one.
 * The subject key is the statement itself; a card meant to succeed another must be given that
 * card's subject.
 */
export function fact(statement: string, others: Partial<FactProposal> = {}): FactProposal {
  return {
    layer: "fact",
    domain: "knowledge",
    scope: [],
    sensitivity: "internal",
    subject: { type: "faq", key: statement },
    statement,
    provenance: [{ source: "web", ref: "https://lamp.example/faq", at: NOW }],
    confidence: { value: 0.7, state: "unverified" },
    valid: {},
    owner: "ann",
    created_by: { kind: "agent", id: "import" },
    ...others,
  };
}

export function knowledgeKit() {
  const clock = { at: NOW, now: (): string => clock.at };
  const db = openStore("knowledge.sqlite", KNOWLEDGE_MIGRATIONS);
  const events: KnowledgeEvent[] = [];
  const knowledge = createKnowledge({ db, clock, workspace_id: "ws", emit: (event) => events.push(event) });
  // Proposes and activates in one step, with the owner as the one who activates, so tests start
  // from live cards.
  const add = (statement: string, others?: Partial<FactProposal>) =>
    knowledge.store.activate(knowledge.store.propose(fact(statement, others)).id, others?.owner ?? "ann");
  // The other brand has no emit, so the events list holds only what "ws" does.
  return { ...knowledge, clock, events, add, otherBrand: createKnowledge({ db, clock, workspace_id: "other" }) };
}

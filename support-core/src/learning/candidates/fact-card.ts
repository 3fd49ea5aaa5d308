import type { KnowledgeCandidate, Stage } from "../knowledge-candidate.ts";

/** A new card of the knowledge base, which nobody has confirmed yet. */
export interface FactCardDraft {
  schema_version: 1;
  workspace_id: string;
  layer: KnowledgeCandidate["layer"];
  domain: "knowledge";
  scope: [];
  sensitivity: "internal";
  subject: KnowledgeCandidate["subject"];
  statement: string;
  provenance: [KnowledgeCandidate["provenance"]];
  confidence: { value: number; state: "unverified" };
  valid: Record<string, never>;
  owner: string;
  created_by: { kind: "agent"; id: string };
  stage?: Stage;
}

export interface DraftContext {
  workspace_id: string;
  /** Who answers for the card. */
  owner: string;
  created_by_id: string;
}

export function toFactCardDraft(candidate: KnowledgeCandidate, context: DraftContext): FactCardDraft {
  const { layer, subject, question, statement, provenance, confidence, stage } = candidate;
  return {
    schema_version: 1,
    workspace_id: context.workspace_id,
    layer,
    domain: "knowledge",
    scope: [],
    sensitivity: "internal",
    subject,
    // A draft is shown the statement alone, and "Yes, within 30 days." answers nothing without its question.
    statement: `问：${question}\n答：${statement}`,
    provenance: [provenance],
    confidence: { value: confidence, state: "unverified" },
    valid: {},
    owner: context.owner,
    created_by: { kind: "agent", id: context.created_by_id },
    ...(stage && { stage }),
  };
}

import type { FanoutItem } from "./fanout.ts";

export const FANOUT_NOTE_SUBJECT = "position_note";

export interface FanoutNoteContext {
  workspace_id: string;
  batch_id: string;
  /** What was fanned out: a meeting, a file, a message. */
  source: { kind: string; name: string };
  /** The person who answers for the fact. */
  owner: string;
  at: string;
  position_name?: string;
}

export type FanoutNoteCard = ReturnType<typeof fanoutNoteCard>;

/** A note as a fact of the knowledge base. Nobody has verified it: it is what somebody said. */
export function fanoutNoteCard(item: FanoutItem, context: FanoutNoteContext) {
  const { workspace_id, batch_id, source, owner, at, position_name } = context;
  const position_id = item.brand ? "brand" : (item.position_id ?? "brand");
  const quote = item.quote ?? item.text;
  return {
    schema_version: 1 as const,
    workspace_id,
    layer: "fact" as const,
    domain: "company" as const,
    scope: [],
    sensitivity: "internal" as const,
    subject: { type: FANOUT_NOTE_SUBJECT, id: position_id, key: `fanout:${batch_id}:${item.id}` },
    statement: item.text,
    structured: { batch_id, position_id, ...(position_name !== undefined && { position_name }) },
    provenance: [{ source: source.kind, ref: `assistant:${batch_id}`, locator: source.name, quote, at }],
    confidence: { value: 0.6, state: "unverified" as const },
    valid: { from: at },
    owner,
    created_by: { kind: "agent" as const, id: "assistant" },
  };
}

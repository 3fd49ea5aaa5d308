/*
 * Builds the approval items and cards the card tests start from. `item` supplies a complete
 * default item, `card` projects it with a default context, and `draft` does the same for an
 * outbound draft. Times are offsets from the fixed `NOW`, so results do not depend on the clock.
 */
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { type DeckCard, projectCard, type ProjectionContext } from "../../src/cards/index.ts";

export const NOW = "2026-03-10T12:00:00.000Z";

/**
 * `ms` allows a time just past a limit: `inHours(4, 1)` is one millisecond beyond four hours.
 */
export function inHours(hours: number, ms = 0): string {
  return new Date(Date.parse(NOW) + hours * 3_600_000 + ms).toISOString();
}

export type ItemParts = Partial<Omit<ApprovalItem, "evidence">> & { evidence?: Partial<ApprovalItem["evidence"]> };

/**
 * Evidence is merged over its defaults, while other parts, spread last, replace theirs whole. To
 * change one routing field, pass `routing({...})`.
 */
export function item({ evidence, ...parts }: ItemParts = {}): ApprovalItem {
  return {
    id: "ap_1",
    schema_version: 1,
    revision: 1,
    workspace_id: "ws_1",
    kind: "staged_change",
    state: "pending",
    title: "一项改动",
    summary: "",
    payload: {},
    priority: "queue",
    proposer: { kind: "agent", id: "as_1" },
    subject: { object: { type: "matter", id: "m_1" } },
    routing: routing(),
    evidence: { source_events: [], provenance: { seen: [] }, precheck: {}, ...evidence },
    automation: {
      level_at_creation: "L1",
      auto_approved: false,
      mandate_check: { within: true, caps_hit: [] },
      sampling: { selected: false },
    },
    deliveries: [],
    links: { children: [] },
    // A projection reads neither.
    execution_snapshot: {} as ApprovalItem["execution_snapshot"],
    execution_context: {},
    created_at: inHours(-1),
    updated_at: inHours(-1),
    ...parts,
  };
}

export function routing(parts: Partial<ApprovalItem["routing"]> = {}): ApprovalItem["routing"] {
  const escalation = { after_hours: 24, business_hours: true, chain: [], escalated_at: [] };
  return {
    recipients: [{ person: "ann", via: "role_holder" }],
    rule: "role_holder",
    escalation,
    separation_of_duties: false,
    ...parts,
  };
}

export function card(parts: ItemParts = {}, context: Partial<ProjectionContext> = {}): DeckCard {
  // The default label function knows no record; pass `label` in the context to test names or
  // withheld records.
  return projectCard(item(parts), { now: NOW, position_id: "as_1", label: () => undefined, ...context });
}

export function draft(payload: JsonObject, parts: ItemParts = {}): DeckCard {
  return card({ kind: "outbound_draft", payload, ...parts });
}

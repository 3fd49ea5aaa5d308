import type { ApprovalInput } from "@plenvaro/contracts";

type Addressing = Pick<ApprovalInput, "proposer" | "routing" | "priority" | "evidence">;

/** A card from one person to another. Only they can answer it, so it never escalates. */
export function personalCard(from: string, to: string): Addressing {
  return {
    proposer: { kind: "person", id: from },
    priority: "queue",
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients: [{ person: to, via: "explicit" }],
      rule: "explicit",
      escalation: { after_hours: 24, business_hours: false, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
  };
}

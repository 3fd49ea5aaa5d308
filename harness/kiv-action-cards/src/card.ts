import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ValueSchema } from "@quorvane-ai/kiv-session-projection";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** What a model has put before the person. The id of its call is the card's. */
export interface CardProposal {
  readonly callId: string;
  readonly action: string;
  /** As the model wrote them. They passed the kind's schema at that time. */
  readonly details: JsonValue;
}

/** How far a card has come. Its latest decision is its state; without one it is "proposed". */
export interface CardDecision {
  readonly callId: string;
  readonly action: string;
  readonly phase: string;
  readonly data?: JsonValue;
}

/** The cards of a session, by call id. */
export interface CardView {
  readonly proposals: Readonly<Record<string, CardProposal>>;
  readonly decisions: Readonly<Record<string, CardDecision>>;
}

export interface VerbPolicy {
  /** The verb changes the harness for all sessions. */
  readonly global: boolean;
  /** The verb writes to the workspace, which a read-only session doesn't allow. */
  readonly writes?: boolean;
}

export type ActionOutcome =
  | { readonly status: "settled"; readonly decision: CardDecision }
  /** "unavailable", "not-live-root", "read-only", or a reason of the kind's own. */
  | { readonly status: "refused"; readonly reason: string };

/** One kind of card, and the work behind its buttons. */
export interface ActionCardKind {
  readonly action: string;
  /** The skill that teaches the model when and how to propose it. */
  readonly skill: string;
  readonly details: ValueSchema<unknown>;
  /** Tells the model how to invite the person to use the card. */
  readonly invitation: string;
  readonly verbs: Readonly<Record<string, VerbPolicy>>;
  /** The recorded phases in which the card can still be used or dismissed, such as "failed". */
  readonly openPhases: readonly string[];
  /** Explains the phases to the model, beside each report of a decision. */
  readonly statusGuidance: string;
  /** Brings the recorded phase up to date with the world, before every verb. */
  reconcile?(agent: Agent, proposal: CardProposal): void | Promise<void>;
  /** Performs a verb, and records how it went. */
  act(agent: Agent, proposal: CardProposal, verb: string, payload?: JsonValue): ActionOutcome | Promise<ActionOutcome>;
  /** What to record with a dismissal. */
  dismissal?(proposal: CardProposal, payload?: JsonValue): JsonValue | undefined;
}

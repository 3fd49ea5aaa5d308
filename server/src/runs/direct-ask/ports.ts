import type { RunRequest } from "@plenvaro/contracts/runs";
import type { BrandCards } from "../../cards/brand-cards.ts";

export interface DirectAskDeps {
  approvals: Pick<BrandCards, "get" | "decide">;
  /** Skips the undo window. It leaves a card that the halt holds as it is. */
  applyNow(card_id: string): Promise<unknown>;
  withdraw?(card_id: string, person_id: string): Promise<unknown>;
  now(): string;
  report(error: unknown): void;
  notes: MatterNotes;
  /** Answers nothing while holding is off. */
  holdCard?(input: HoldInput): Promise<HoldAnswer | undefined>;
}

/** What the gate itself tells the person, so that it doesn't depend on the agent's retelling. */
export interface MatterNotes {
  /** A line about a held mail, which later runs read too. */
  write(matter_id: string, text: string): void;
  showFindings(request: RunRequest, findings: Findings): void;
  /** Whether these very findings were put to the person, and their newest message is the first since. */
  hasAnswered(request: RunRequest, digest: string): boolean;
}

export interface Findings {
  card_id: string;
  text: string;
  /** Of the person, the issues and all that would leave the house. */
  digest: string;
}

/** The run in which a call is made. */
export interface AskingRun {
  /** Its turns include the steering lines that the model has been given. */
  request: RunRequest;
  /** The cards that it made before this call. */
  earlier_cards: readonly string[];
  /** What tools have answered that is the brand's own word. */
  facts: readonly string[];
  /** Any other tool has answered. */
  hasReadOutside: boolean;
  /** It has been stopped, or somebody has said something that the model hasn't heard yet. */
  isOvertaken(): boolean;
}

export interface HeldCard {
  approval_item_id: string;
  /** The version that the person's order was for. */
  revision?: number;
  tool: string;
  run_id: string;
  matter_id?: string;
  /** For the card's decision. */
  reason: string;
}

export interface HoldInput extends HeldCard {
  person_id: string;
  to: string[];
  subject: string;
}

/** "blocked" says why nothing may be sent now. */
export type HoldAnswer = { blocked: string } | { queued: unknown };

/** A mail in its undo window, as the mail service keeps it. */
export interface HeldSend {
  id: string;
  person_id: string;
  state: "queued" | "sending" | "failed";
  input: { to: (string | { email: string })[]; subject: string };
  card?: HeldCard;
}

import type { ApprovalItem, DecisionInput, Delivery, JsonValue } from "@plenvaro/contracts";
import type { CardOutcome, ExecutionOutcome } from "@plenvaro/contracts/cards";
import type { CardCaller, Page, PageQuery } from "./card-requests.ts";

/** A card as one caller gets it. */
export interface CardView extends Omit<ApprovalItem, "deliveries"> {
  deliveries: (Omit<Delivery, "decision_token"> & { decision_token?: string })[];
  /** The caller's own, with which they decide this version of the card. */
  decision_token?: string;
  /** Present where approving won't really carry the change out. */
  wiring?: { state: "demo" | "not_wired"; reason: string; notice?: { todo: boolean } };
  execution?: ExecutionOutcome;
  /** In the list of past cards. */
  history?: CardHistory;
  /** In the answer to a decision. */
  followed?: FollowedCards;
}

export interface CardHistory {
  /** Cards about the same target share it. */
  target_key?: string;
  /** The cards whose place this one took. */
  replaces: string[];
  /** The first card of the page that has the same target or stands in the same line of replacements. */
  folded_under?: string;
  /** Why a draft can't be staged again. */
  restage_hold?: string;
}

/** The cards that were refused or put off together with the leader. The leader's "follow-undo" brings them back. */
export interface FollowedCards {
  leader_id: string;
  ids: string[];
  titles: string[];
}

export interface QueueQuery extends PageQuery {
  lane?: "mine" | "unclaimed";
  kind?: string;
  role_id?: string;
}

export interface PastCardsQuery extends PageQuery {
  outcome?: CardOutcome;
  since?: string;
  until?: string;
  /** The times are those at which cards ended, not those at which they were made. */
  by?: "ended";
  position_id?: string;
  kind?: string;
  /** Words to look for. */
  query?: string;
}

export interface BatchDecision extends Pick<DecisionInput, "reason"> {
  entries: { id: string; decision_token: string }[];
  action: "approve" | "reject" | "defer";
}

export type BatchEntryResult =
  | { id: string; item: CardView }
  | { id: string; error: { code: string; message: string; details?: JsonValue } };

/** The cards of one brand. It checks the caller's rights. */
export interface ApprovalsPort {
  queue(caller: CardCaller, query: QueueQuery): Page<CardView>;
  past(caller: CardCaller, query: PastCardsQuery): Page<CardView>;
  get(caller: CardCaller, id: string): CardView;
  decide(caller: CardCaller, id: string, input: DecisionInput): Promise<CardView>;
  decideBatch(caller: CardCaller, input: BatchDecision): Promise<BatchEntryResult[]>;
  claim(caller: CardCaller, id: string): Promise<CardView>;
  release(caller: CardCaller, id: string): Promise<CardView>;
  undo(caller: CardCaller, id: string): Promise<{ item: CardView; undone: "reopen" | "unapprove" }>;
  undoFollowers(caller: CardCaller, id: string, ids: string[]): Promise<{ restored: CardView[]; skipped: string[] }>;
  withdraw(caller: CardCaller, id: string): Promise<CardView>;
  retry(caller: CardCaller, id: string): Promise<CardView>;
  abandon(caller: CardCaller, id: string, note?: string): Promise<CardView>;
}

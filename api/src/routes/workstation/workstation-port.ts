import type { MessageAddress, MessageThread, Suggestion } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import type { OntologyObject } from "@plenvaro/core/ontology";
import type {
  ComputedBlock,
  ComputedTile,
  DataSourceId,
  DeckRange,
  QueryResult,
  TileSpec,
  ViewSection,
} from "@plenvaro/deck/blocks";
import type {
  CardFilter,
  CardVersion,
  DeckCard,
  FilteredCards,
  InboxCounts,
  InboxEntry,
  InboxFilter,
} from "@plenvaro/deck/cards";
import type { EffectiveConfig, RangeRef } from "@plenvaro/roles";
import type { BatchEntryResult } from "../cards/approvals-port.ts";
import type { CardCaller } from "../cards/card-requests.ts";
import type { InboxTeam } from "./inbox-team.ts";

export type DeskCaller = Actor & CardCaller;

export interface DeskPosition {
  /** The id of the assignment that holds it. */
  position_id: string;
  role_id: string;
  role_name: string;
  person_id: string;
  ranges: RangeRef[];
}

/** In every method, `id` is a position's, and has to be that of the assignment which the caller acts for. */
export interface WorkstationPort {
  summary(caller: DeskCaller, id: string, range: DeckRange): Promise<DeskSummary>;
  /** `withBase` adds the cards that belong to none of the person's duties. */
  cards(caller: DeskCaller, id: string, filter: CardFilter, withBase: boolean): Promise<CardQueue>;
  decide(caller: DeskCaller, id: string, decision: FoldedDecision): Promise<BatchEntryResult[]>;
  instruct(caller: DeskCaller, id: string, card_id: string, instruction: Instruction): Promise<Instructed>;
  view(caller: DeskCaller, id: string): Promise<{ position: DeskPosition; sections: ViewSection[] }>;
  block(caller: DeskCaller, id: string, block_id: string, range: DeckRange): Promise<ComputedBlock>;
  query(caller: DeskCaller, id: string, name: string, range: DeckRange): Promise<QueryResult>;
  tiles(caller: DeskCaller, id: string, range: DeckRange): Promise<HomeTiles>;
  selectTiles(caller: DeskCaller, id: string, tile_ids: string[]): Promise<string[]>;
  /** Of any assignment of the brand: the route checks the right. */
  dataMap(caller: DeskCaller, assignment_id: string): Promise<TailoredOntology>;
  inbox(caller: DeskCaller, filter: InboxFilter): Promise<Inbox>;
  /** By "type:id". Null stands for a record that is withheld from the caller. */
  entityLabels(caller: DeskCaller, card_id: string): Promise<Record<string, string | null> | undefined>;
}

export interface DeskSummary {
  position: DeskPosition;
  range: DeckRange;
  counts: Record<
    "cards" | "folded" | "pinned_p0" | "customer_waiting" | "nobody_waiting" | "sections" | "blocks" | "records",
    number
  >;
  sections: { source: DataSourceId; connected: boolean; blocks: number }[];
}

export interface CardQueue {
  /** Folded. */
  queue: DeckCard[];
  pinned_p0: DeckCard[];
  reports: DeckCard[];
  counts: FilteredCards["counts"] & { folded: number };
}

export interface FoldedDecision {
  action: "approve" | "reject" | "snooze";
  /** Each with the version that the person saw. */
  members: CardVersion[];
  reason?: string;
}

export interface Instruction {
  text: string;
  /** It is also to hold from now on, as a rule of the card's duty. */
  lasting: boolean;
}

export interface Instructed {
  /** The matter into which the words were said, and the run that they started there. */
  matter_id?: string;
  run_id?: string;
  /** The card on which the rule waits for approval. */
  rule_card_id?: string;
}

export interface HomeTiles {
  selection: string[];
  tiles: ComputedTile[];
  /** All that the position may choose from. */
  available: TileSpec[];
  max: number;
}

/** Which objects a position can query, and which actions it can take. */
export interface TailoredOntology extends Pick<EffectiveConfig, "assignment_id" | "role_id" | "scopes" | "ranges"> {
  objects: (OntologyObject & { tools: string[] })[];
  actions: (Pick<EffectiveConfig["actions"][number], "id" | "description" | "risk_class"> & { level?: string })[];
}

export interface CardRow {
  tag: "post" | "nudge" | "card";
  /** The main button. */
  primary: "go_post" | "approve" | "open";
}

export type InboxCardEntry = InboxEntry & CardRow & { card: DeckCard; proposed_by_name?: string };

/** A conversation that nobody has taken. */
export interface MailRow extends Pick<
  MessageThread,
  | "thread_id"
  | "subject"
  | "summary"
  | "kind"
  | "kind_confidence"
  | "priority"
  | "last_at"
  | "triage_failed"
  | "injection_suspected"
  | "source"
  | "dm_meta"
> {
  message_id: string;
  from: MessageAddress;
  account?: string;
  suggest?: Suggestion;
}

export interface Inbox {
  items: (InboxCardEntry | (InboxEntry & { type: "mail"; mail: MailRow }))[];
  /** Of the whole inbox, whatever the filter. */
  counts: InboxCounts;
  team?: Omit<InboxTeam, "nameOf">;
}

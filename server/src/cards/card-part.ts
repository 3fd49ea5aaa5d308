import type { SendActionRequest, SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Grounder } from "./draft-grounder.ts";
import type { Rewriter } from "./revision/rewriter.ts";
import type { StagedNotes } from "./revision/staged-notes.ts";

/**
 * What a feature adds to the life of its cards, as its member `cards`. `match`, `takes` and `keyOf` are asked without
 * installing it. Where several features know a card, the first one counts.
 */
export interface CardPart<Module> {
  /** Without one, a draft can't be rewritten. For an "outbound_draft", `{ id, channel, match }` is enough. */
  rewriters?: readonly Rewriter<Module>[];
  sends?: CardSends<Module>;
  classes?: readonly CardClass[];
  /** Without it, nothing is kept of what a person teaches by having a draft rewritten. The last one counts. */
  stagedNotes?(module: Module): StagedNotes;
  /** Without it, drafts are written without the brand's facts. */
  grounder?(module: Module): Grounder;
}

/**
 * How the drafts that a feature delivers stand. The matter's timeline gets the state in which a delivery ends by
 * itself; the feature tells it of any other with `reportSendState`.
 */
export interface CardSends<Module> {
  takes(card: ApprovalItem): boolean;
  /** Nothing while it knows of no attempt: the card's own state is shown then. */
  progress(module: Module, card: ApprovalItem): SendProgress | undefined | Promise<SendProgress | undefined>;
  /** Called only with an action that `progress` allows, and for a person who may settle the card. */
  act?(module: Module, card: ApprovalItem, request: SendActionRequest & { by: string }): unknown;
}

export interface CardClass {
  id: string;
  match(card: ApprovalItem): boolean;
  /** What the card is about. Past cards with the same key are folded together. */
  keyOf?(card: ApprovalItem): string | undefined;
}

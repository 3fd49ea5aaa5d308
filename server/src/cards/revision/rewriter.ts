import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import type { Actor, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import type { SlotMap } from "@plenvaro/deck/cards";
import type { TaughtLesson } from "./taught-line.ts";

export interface DraftText {
  text: string;
  subject?: string;
}

export interface NewDraft extends DraftText {
  /** Members of the payload that were worked out for this text, such as its citations. */
  fields?: JsonObject;
  /** Its Chinese, where that was written along with it. */
  zhSlots?: SlotMap;
  /** It is a second attempt at the outward check already. */
  outward_retried?: boolean;
  /** Called once it stands on its card. */
  placed?(card: ApprovalItem): Promise<void>;
}

export type Drafted = { ok: true; draft: NewDraft; taught?: TaughtLesson } | { ok: false; message: string };

export interface RevisionContext {
  item: ApprovalItem;
  actor: Required<Actor>;
  /** What is to change. */
  text: string;
  /** The draft before the current one is wanted back. */
  revert: boolean;
  /** The lines of the prompt that describe the revision. */
  bodyLines: string[];
  /** Those, an empty line, and `judgeTail()`. */
  promptLines: string[];
  /** The closing lines, which ask for the draft and for what the person's words teach. */
  judgeTail(): string[];
  /** Has the brand's model draft from these lines. */
  write(promptLines: readonly string[]): Promise<Drafted>;
}

/** Writes the drafts of one kind of card again. */
export interface Rewriter<Module = unknown> {
  id: string;
  /** "email", "kol", "b2b", "social", "pr", "reddit" or another. */
  channel: string;
  match(item: ApprovalItem): boolean;
  /** Without it: the payload's `body`. */
  previousOf?(item: ApprovalItem): DraftText | undefined;
  /** Whom the card is for, and the product that it is about. They are kept with what the person teaches. */
  labelOf?(item: ApprovalItem): string | undefined;
  productOf?(item: ApprovalItem): string | undefined;
  /** For a writer with knowledge of its own. Without it: `context.write(context.promptLines)`. */
  draft?(module: Module, context: RevisionContext): Promise<Drafted>;
  /** Does the whole revision, the card included: for a card that is no "outbound_draft". */
  run?(module: Module, context: RevisionContext): Promise<RevisionResult>;
}

import type { Actor, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";

export type DraftingActor = Required<Actor>;

export interface GroundRequest {
  /** What the draft is about. It picks the facts. */
  query: string;
  /** The words of the outsider who is being answered. */
  inbound?: string | undefined;
  product?: string | undefined;
  /** The facts' citations are booked on it. */
  run_id: string;
  /** The card whose draft is being written again. Its writer has the staged notes already, and nobody is asked anew. */
  rewriting?: string;
}

/** What one writer was given to draft from. */
export interface DraftBasis {
  /** The facts, the house rules, and how to cite. Nothing where there is nothing to say. */
  prompt: string | undefined;
  /** The brand's own word: a draft may promise what they say. */
  facts: string[];
  finish(written: string): FinishedDraft;
}

export interface FinishedDraft {
  /** Without the lines that the model wrote for the system. */
  text: string;
  /** For the card's payload. */
  fields: { grounding?: JsonObject };
  citations: { fact_card_id: string }[];
  /** Tells the writer what must not stay as it is. A person who gets the draft all the same sees it in the text. */
  rewrite?: string;
  /** It lacks a fact or holds a placeholder, so a person has to see it whatever the position's level. */
  isIncomplete: boolean;
  /** Once its card exists: counts the citations, records the notes used, and asks for what it lacks. It never fails. */
  placed: (card: ApprovalItem) => Promise<void>;
}

export interface Grounder {
  ground(actor: DraftingActor, request: GroundRequest): Promise<DraftBasis>;
}

export const NO_BASIS: DraftBasis = {
  prompt: undefined,
  facts: [],
  finish: (text) => ({ text, fields: {}, citations: [], isIncomplete: false, placed: async () => {} }),
};

/** A failure only leaves the draft without grounding. */
export async function groundDraft(brand: Brand, actor: DraftingActor, request: GroundRequest): Promise<DraftBasis> {
  const keeper = brand.server.features.find(({ cards }) => cards?.grounder !== undefined);
  try {
    return (await keeper?.cards?.grounder?.(await brand.use(keeper)).ground(actor, request)) ?? NO_BASIS;
  } catch (error) {
    if (!brand.disposal.aborted) brand.server.report("grounding a draft", error);
    return NO_BASIS;
  }
}

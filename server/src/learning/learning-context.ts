/*
 * Holds what the learning modules share: the brand with its lesson pool and skill library, one
 * shape for every card they raise, and a model call with a deadline. A proposer asks for the
 * target person first and then hands its content to the card helper. Once the card is decided, the
 * follower reads any rewording back from the decision and reports the result as an event.
 */
import { randomUUID } from "node:crypto";
import {
  type ApprovalInput,
  type ApprovalItem,
  type ApprovalState,
  type JsonObject,
  OPEN_APPROVAL_STATES,
} from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/text";
import type { LearningPool } from "@plenvaro/learning";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import { addressedToHolder } from "../schedule/index.ts";
import type { BrandSkills } from "../skills/brand-skills.ts";

export interface LearningContext {
  brand: Brand;
  pool: LearningPool;
  library: BrandSkills;
}

type CardContent = Pick<ApprovalInput, "kind" | "title" | "summary" | "payload" | "dedupe_key"> & {
  skill: string;
  /** The rule that it would add. */
  text: string;
  heading: string;
  assignment_id?: string;
};

/**
 * A deferred card still waits for its answer, so following a lesson card treats it as open and
 * undoes nothing.
 */
export const UNDECIDED_STATES: readonly ApprovalState[] = [...OPEN_APPROVAL_STATES, "deferred"];

const ANSWER_TOKENS = 200;

/** Who gets the brand's learning cards. */
export function learningTargetOf(brand: Brand): string | undefined {
  // Undefined when the brand has no anchor; the proposers then raise no card at all.
  return brand.anchor()?.person_id;
}

export function raiseCard(brand: Brand, target: string, content: CardContent): Promise<ApprovalItem> {
  // These four are not passed on under their own names: the skill becomes the subject and the
  // evidence seen, the text the diff's "after", the heading its summary. What is left in card goes
  // to the proposal as it is.
  const { skill, text, heading, assignment_id, ...card } = content;
  const object = { type: "skill", id: skill };
  return brand.cards.propose({
    ...addressedToHolder(target),
    ...card,
    proposer: { kind: "system", id: "learning", assignment_id },
    subject: { object },
    evidence: {
      source_events: [],
      provenance: { seen: [object] },
      diff: { before: null, after: text, summary: heading },
    },
  });
}

/** The rule as the person reworded it on the card. */
export function editedTextOf({ decision }: ApprovalItem): string | undefined {
  // The edited payload may carry the words under either name, and text wins. A blank one counts as
  // missing: { text: " ", proposed_text: " Be brief " } gives "Be brief", and two blanks give
  // undefined, which callers take as no edit.
  const { text, proposed_text } = recordOf(decision?.edited_payload);
  return [text, proposed_text].map((words) => (typeof words === "string" ? words.trim() : "")).find(Boolean);
}

/** No event of learning holds a lesson's words. */
export function announce(brand: Brand, type: string, payload: JsonObject, card?: ApprovalItem): void {
  // Without a card, or with one that has no decision, the event is put down to the system instead
  // of a person.
  const by = card?.decision?.by;
  brand.events.append({
    type,
    actor: by === undefined ? { kind: "system", id: "learning" } : { kind: "person", id: by },
    ...(card && { subject: { type: "approval_item", id: card.id } }),
    payload,
  });
}

/** Nothing while the brand has no model. */
export async function modelCallOf(
  brand: Brand,
  task: string,
  deadlineMs: number,
): Promise<((prompt: string) => Promise<string>) | undefined> {
  const complete = (await brand.use(models)).modelFunction();
  if (!complete) return undefined;
  return async (content) => {
    // Made anew for each prompt, so the deadline runs from that call and not from when the
    // function was handed out. Disposing of the brand ends the call as well.
    const signal = AbortSignal.any([brand.disposal, AbortSignal.timeout(deadlineMs)]);
    const payer = { workspace_id: brand.id, assignment_id: "system", role_id: "system" };
    const meta = { ...payer, run_id: `${task}_${randomUUID()}`, purpose: "extraction" };
    const messages = [{ role: "user" as const, content }];
    const { text } = await complete({ messages, temperature: 0, max_output_tokens: ANSWER_TOKENS, meta, signal });
    // A call that was cut off gives what had arrived, and half a rule is another rule.
    signal.throwIfAborted();
    return text;
  };
}

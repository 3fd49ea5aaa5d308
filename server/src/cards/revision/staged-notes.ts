import type { ApprovalItem, ApprovalState } from "@plenvaro/contracts";
import { CARD_OUTCOME_STATES, membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../../assembly/brand.ts";
import type { RevisionContext, Rewriter } from "./rewriter.ts";
import type { TaughtLesson } from "./taught-line.ts";

/** A rule or a fact that a person taught. It is staged until a draft that used it is approved. */
export interface StagedNote {
  kind: "rule" | "fact";
  statement: string;
  /** When it was said. */
  at: string;
  product?: string;
}

export interface NoteInput extends Omit<StagedNote, "at">, Pick<TaughtLesson, "scope"> {
  /** The person's own words. */
  said: string;
  from_card: string;
  from_label?: string;
  by: string;
  channel: string;
  role_id?: string;
}

/** What became of a draft that used some notes. */
export interface NoteUse {
  ids: string[];
  card_id: string;
  /** "revised": a person had it written again. */
  outcome: "approved" | "revised" | "dropped";
  by: string;
  /** The notes that the rewrite taught. */
  replaced_by?: string[];
}

export interface StagedNotes {
  record(note: NoteInput): Promise<{ id: string } | undefined>;
  /** It may be told of one card again. */
  settle(use: NoteUse): Promise<unknown>;
  forDraft(kind: {
    channel: string;
    role_id?: string;
    product?: string;
  }): Promise<{ promoted: StagedNote[]; staged: StagedNote[] }>;
}

type OpenNotes = () => Promise<StagedNotes | undefined>;

const PASSED: readonly ApprovalState[] = [...CARD_OUTCOME_STATES.approved, "apply_failed"];
const DROPPED: readonly ApprovalState[] = ["rejected", "withdrawn", "expired"];

export async function stagedNotesOf(brand: Brand): Promise<StagedNotes | undefined> {
  const keeper = brand.server.features.findLast(({ cards }) => cards?.stagedNotes !== undefined);
  return keeper?.cards?.stagedNotes?.(await brand.use(keeper));
}

/** Gives the ids of the notes: one for the lesson, and one for each fact. */
export async function recordTaught(
  open: OpenNotes,
  rewriter: Rewriter,
  { item, actor, text }: RevisionContext,
  { scope, lesson, facts = [] }: TaughtLesson,
): Promise<string[]> {
  const common = {
    said: text.trim(),
    from_card: item.id,
    from_label: rewriter.labelOf?.(item),
    product: rewriter.productOf?.(item),
    by: actor.person_id,
    channel: rewriter.channel,
    role_id: item.role_id,
  };
  const notes: NoteInput[] = [
    { ...common, kind: "rule", scope, statement: lesson },
    ...facts.map((statement): NoteInput => ({ ...common, kind: "fact", scope: "similar_cases", statement })),
  ];
  const ids: string[] = [];
  try {
    const staged = await open();
    for (const note of notes) {
      const recorded = await staged?.record(note);
      if (recorded) ids.push(recorded.id);
    }
  } catch {
    // The person has their draft. What could not be kept of the lesson, they can say again.
  }
  return ids;
}

/** The ids of the notes that the card's current draft used. */
export function notesUsedBy({ payload }: ApprovalItem): string[] {
  const { notes } = membersOf(membersOf(payload).revise_chain);
  return Array.isArray(notes) ? notes.flatMap((id) => textOf(id) ?? []) : [];
}

export async function settleStagedOnDecided(item: ApprovalItem, open: OpenNotes): Promise<void> {
  const ids = notesUsedBy(item);
  const isPassed = PASSED.includes(item.state);
  if (ids.length === 0 || !(isPassed || DROPPED.includes(item.state))) return;
  const by = item.decision?.by ?? "system";
  await (await open())?.settle({ ids, card_id: item.id, outcome: isPassed ? "approved" : "dropped", by });
}

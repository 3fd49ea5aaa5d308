import type { ApprovalOption } from "@plenvaro/contracts";
import type { Period } from "@plenvaro/work";

export type MeetTerms = {
  meet_id: string;
  from: string;
  to: string;
  title: string;
  /** The card's option "0" is the first of them. */
  slots: Pick<Period, "start" | "end">[];
};

/** What a card is about. */
export type ClaimForm =
  /** Approving it releases `text`, or what the person has edited it into. */
  | { form: "held_answer"; payload: { asked_id: string; asked_by: string; text: string } }
  | { form: "meet"; payload: MeetTerms }
  /** Approving it claims the todo, under that assignment. */
  | { form: "task"; payload: { todo_id: string; position_id: string } }
  /** It only tells how something ended. */
  | { form: "notice"; payload: { about: string } };

/** A card that the secretary puts in front of one person. */
export type ClaimRequest = ClaimForm & {
  to: string;
  /** There is one card for each form and value. */
  dedupe: string;
  title: string;
  summary: string;
  options?: ApprovalOption[];
};

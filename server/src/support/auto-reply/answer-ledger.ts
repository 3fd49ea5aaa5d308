import { hash } from "node:crypto";
import type { Store } from "@plenvaro/core";
import type { LearnedHold } from "@plenvaro/support-core/chat";

/** What became of one mail that might have been answered without a person. */
export interface MailAnswer {
  /** The mail's Message-ID, so that its copy in a second mailbox gets no second answer. */
  id: string;
  thread_id: string;
  /** By `senderKey`: an erasure has to find it. */
  sender: string;
  /** Why it was left to a run. */
  held_note?: string;
  /** In the brand's zone: the day whose cap it counts for. */
  day?: string;
  card_id?: string;
  /** Of the question and of the answer, from which a flag learns. */
  tokens?: string[];
  intent?: string;
  sources?: { kind: "order" | "knowledge"; id: string }[];
  flagged?: { by: string; at: string };
}

export type AnswerLedger = ReturnType<typeof openAnswerLedger>;

export function openAnswerLedger(file: Store) {
  const answers = file.records("support_answers", ({ thread_id, card_id, day, flagged, sender }: MailAnswer) => ({
    thread_id,
    card_id,
    day,
    flagged: flagged ? 1 : 0,
    sender,
  }));
  const onDay = file.prepare<{ count: number }>("SELECT count(*) AS count FROM support_answers WHERE day = ?");
  const ofSender = file.prepare("DELETE FROM support_answers WHERE sender = ?");
  const countOn = (day: string): number => onDay.get(day)?.count ?? 0;
  /** An answer keeps the place that it has, whatever the clock says now. */
  const hasPlace = (id: string, day: string, cap: number): boolean =>
    answers.get(id)?.day !== undefined || countOn(day) < cap;
  return {
    countOn,
    hasPlace,
    get: (id: string): MailAnswer | undefined => answers.get(id),
    put: (answer: MailAnswer): void => answers.put(answer),
    ofCard: (card_id: string): MailAnswer | undefined => answers.list({ card_id })[0],
    latestOf: (thread_id: string): MailAnswer | undefined => answers.list({ thread_id }).at(-1),

    /** Takes one of the day's places for the answer. */
    takePlace(answer: MailAnswer, day: string, cap: number): boolean {
      return file.transaction(() => {
        if (!hasPlace(answer.id, day, cap)) return false;
        answers.put({ ...answer, day: answers.get(answer.id)?.day ?? day });
        return true;
      });
    },

    learnedHolds: (): LearnedHold[] =>
      answers.select("flagged = 1").flatMap(({ tokens = [], intent = "", sources = [], flagged, card_id = "" }) =>
        flagged
          ? {
              tokens,
              intent,
              source_ids: sources.filter(({ kind }) => kind !== "order").map(({ id }) => id),
              at: flagged.at,
              message_id: card_id,
            }
          : [],
      ),

    forget: (address: string): number => Number(ofSender.run(senderKey(address)).changes),
  };
}

export function senderKey(address: string): string {
  return hash("sha256", address.trim().toLowerCase());
}

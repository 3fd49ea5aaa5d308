import { chatTokens, similarityOf } from "./tokens.ts";

/** An automatic answer that the merchant didn't want: the next one like it waits for a person. */
export interface LearnedHold {
  /** Of what the customer had asked. */
  tokens: readonly string[];
  intent: string;
  /** Of the facts that the answer used. */
  source_ids: readonly string[];
  at: string;
  message_id: string;
}

const ALIKE = 0.5;

export function matchLearnedHold(
  holds: readonly LearnedHold[],
  turn: { turn_text: string; intent: string; source_ids: readonly string[] },
): boolean {
  const tokens = chatTokens(turn.turn_text);
  return holds.some(
    ({ intent, source_ids, ...hold }) =>
      (intent === turn.intent && source_ids.some((id) => turn.source_ids.includes(id))) ||
      similarityOf(tokens, new Set(hold.tokens)) >= ALIKE,
  );
}

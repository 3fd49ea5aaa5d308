import { kindOf } from "../words/action-kinds.ts";
import { CARD_ASK_POSITIVE, NO_CARD_BEFORE, NO_CARD_REACH, OFFER_ENDING, OFFER_OPENING } from "../words/card-words.ts";
import { AFFIRM } from "../words/commands.ts";
import { HOLD } from "../words/restraints.ts";
import { ANSWER_ARROW, questionOf, scope } from "./scope.ts";

/** Whether the text asks for something to approve, in place of the action itself. */
export function asksForCard(text: string | undefined): boolean {
  if (text === undefined) return false;
  return CARD_ASK_POSITIVE.some((words) =>
    text
      .matchAll(words)
      .some(({ index }) => !NO_CARD_BEFORE.test(text.slice(Math.max(0, index - NO_CARD_REACH), index))),
  );
}

/** The same for what a message says about one tool's kind of action. */
export function cardAskedFor(
  said: string | undefined,
  tool: string,
  agentTurn?: string,
  names: readonly string[] = [],
): boolean {
  if (said === undefined) return false;
  const kind = kindOf(tool);
  if (!kind) return asksForCard(said);
  const { own, answered } = scope(said, kind, agentTurn, names);
  if (own.length === 1 && own.every((clause) => AFFIRM.test(clause))) {
    const question = questionOf(agentTurn);
    return question !== undefined && asksForCard(asQuestionAnswered(question));
  }
  if (own.length > 0) return own.some((clause) => asksForCard(clause) && !HOLD.test(clause));
  return [...new Set(answered)].some(answerAsksCard);
}

/** What a yes to the agent's question tells it to do. */
export function asQuestionAnswered(question: string): string {
  return question.replace(OFFER_OPENING, "").replace(OFFER_ENDING, "").replaceAll("要不要", "要");
}

function answerAsksCard(entry: string): boolean {
  const arrow = entry.lastIndexOf(ANSWER_ARROW);
  const answer = entry.slice(arrow + ANSWER_ARROW.length);
  return asksForCard(AFFIRM.test(answer) ? asQuestionAnswered(entry.slice(0, arrow)) : answer);
}

import type { RunRequest, RunTurn } from "@plenvaro/contracts/runs";
import { CANCEL, CONTINUATION, DONT_ACT } from "../words/restraints.ts";

// Who said what is read from the request's records alone. "The person" is always the one for whom the run acts.

/** The last turn is the one that started the run, or the newest line that steered it. */
export type Conversation = Pick<RunRequest, "turns"> & { actor: Pick<RunRequest["actor"], "person_id"> };

const SHORTEST_MESSAGE = 2;
const LOOK_BACK = 3;

/** The person's message that this turn answers. */
export function humanTurnIn(conversation: Conversation): string | undefined {
  const text = ownTextOf(conversation, conversation.turns.at(-1));
  return text !== undefined && text.length >= SHORTEST_MESSAGE ? text : undefined;
}

/** The person's turns before this one, newest first, back to where they called something off. */
export function previousHumanTurns(conversation: Conversation, max = LOOK_BACK): string[] {
  const texts: string[] = [];
  for (const turn of conversation.turns.slice(0, -1).reverse()) {
    const text = ownTextOf(conversation, turn);
    if (!text) continue;
    if (texts.length >= max || callsOff(text)) break;
    texts.push(text);
  }
  return texts;
}

/** All that the person has said in the conversation. */
export function ownTextsOf(conversation: Conversation): string[] {
  return conversation.turns.flatMap((turn) => ownTextOf(conversation, turn) ?? []);
}

export function inboundTextsOf({ turns }: Conversation): string[] {
  return turns.filter(({ by }) => by === "inbound").map(({ text }) => text);
}

/** A colleague, somebody outside, or a brief that the person didn't word, such as their assistant's. */
export function haveOthersSpoken(conversation: Conversation): boolean {
  return conversation.turns.some(
    (turn) =>
      turn.by !== "agent" && ownTextOf(conversation, turn) === undefined && !(turn.by === "system" && turn.resumes),
  );
}

/** The agent's turn that this one answers: nobody has spoken in between. */
export function previousAgentTurn({ turns }: Conversation): string | undefined {
  const before = turns.slice(0, -1).findLast(({ by }) => by !== "system");
  return before?.by === "agent" ? before.text : undefined;
}

/** The server took the work up again by itself, after the person granted what it had stopped for. */
export function isSystemContinuationIn({ turns }: Conversation): boolean {
  const turn = turns.at(-1);
  return turn?.by === "system" && turn.resumes === true && !DONT_ACT.test(turn.text);
}

/** Whoever says it, unless it came from outside. Good enough to let a tool run, never to settle its card. */
export function isContinuationTurn(conversation: Conversation): boolean {
  const text = turnTextOf(conversation) ?? "";
  return isSystemContinuationIn(conversation) || (CONTINUATION.test(text) && !DONT_ACT.test(text));
}

/** What the run was asked in this turn. An inbound message asks nothing of it. */
export function turnTextOf({ turns }: Conversation): string | undefined {
  const turn = turns.at(-1);
  return turn?.by === "person" || turn?.by === "system" ? turn.text.trim() : undefined;
}

/** The conversation as it stood when the interrupted run was asked. For any other turn, as it stands. */
export function asAsked<Asked extends Conversation>(conversation: Asked): Asked {
  if (!isSystemContinuationIn(conversation)) return conversation;
  const turns = conversation.turns.slice(0, -1);
  return { ...conversation, turns: turns.at(-1)?.by === "agent" ? turns.slice(0, -1) : turns };
}

/** Also a single character, such as "好" or "发". */
export function ownTextOf({ actor }: Conversation, turn: RunTurn | undefined): string | undefined {
  return turn?.by === "person" && turn.person_id === actor.person_id ? turn.text.trim() : undefined;
}

function callsOff(text: string): boolean {
  return CANCEL.test(text) || DONT_ACT.test(text);
}

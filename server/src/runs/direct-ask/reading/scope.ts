/*
 * Splits a message into clauses and picks those that concern one kind of action, either by their
 * own words or as answers to a question of the agent. Clauses are matched by the kind's topic
 * words or by the names of the thing meant. A clause without a topic is tied to a question by its
 * number, or to the last question when it has none. The same topic and name tests tell when a
 * clause orders some other kind of action.
 */
import { ACTION_KINDS, anyTopic, TOPIC, type ActionKind } from "../words/action-kinds.ts";
import { DO } from "../words/commands.ts";
import { DONT_ACT } from "../words/restraints.ts";
import { clausesOf, phrasesOf } from "./clauses.ts";

/** What a message says about one kind of action. */
export interface Scope {
  own: string[];
  /** Answers to the agent's questions about it, each as "question → answer". */
  answered: string[];
}

export const ANSWER_ARROW = " → ";

/** So many characters of a name in a row name it. */
const NAME_WINDOW = 4;
const LONGEST_NAME = 80;
const SHORT_NAME = /^[a-z0-9_.-]{3,}$/;
const QUESTION_LINE = /[？?]|要不要|是否|还是/;
const BULLET = /^[○●◯□☐*·-]/;

export function namedIn(clause: string, names: readonly string[]): boolean {
  const text = clause.toLowerCase();
  return names.some((written) => {
    const name = written.trim().toLowerCase().slice(0, LONGEST_NAME);
    // A name of three characters has to occur whole and be plain ASCII; shorter ones match
    // nothing. From four characters on, one shared window is enough.
    if (name.length < NAME_WINDOW) return SHORT_NAME.test(name) && text.includes(name);
    return windowsOf(name).some((window) => text.includes(window));
  });
}

/** The agent's question with that number, or else its last one. */
export function questionOf(agentTurn: string | undefined, number?: number): string | undefined {
  return pickQuestion(questionsOf(agentTurn), number);
}

/** Each with the choices that are listed under it. */
export function questionsOf(agentTurn = ""): string[] {
  const questions: string[][] = [];
  for (const line of agentTurn.split("\n").map((untrimmed) => untrimmed.trim())) {
    // Bullets are tested first, so a bulleted line joins the question above it even if it holds a
    // question mark. Bullets before the first question are dropped.
    if (BULLET.test(line)) questions.at(-1)?.push(line);
    else if (QUESTION_LINE.test(line)) questions.push([line]);
  }
  return questions.map((lines) => lines.join(" "));
}

export function scope(text: string, kind: ActionKind, agentTurn: string | undefined, names: readonly string[]): Scope {
  const clauses = clausesOf(text);
  const isAbout = (words: string): boolean => TOPIC[kind].test(words) || namedIn(words, names);
  if (clauses.length <= 1) {
    const only = clauses[0]?.text ?? text;
    // A lone clause without any topic counts as own: a bare order has nothing else to refer to.
    // One that names only another kind is left out.
    return { own: isAbout(only) || !anyTopic(only) ? [only] : [], answered: [] };
  }
  const questions = questionsOf(agentTurn);
  const aboutKind = new Set(questions.filter(isAbout));
  const found: Scope = { own: [], answered: [] };
  for (const { text: clause, number } of clauses) {
    const question = pickQuestion(questions, number);
    if (isAbout(clause)) found.own.push(clause);
    else if (question && aboutKind.has(question) && !anyTopic(clause)) {
      found.answered.push(question + ANSWER_ARROW + clause);
    }
  }
  return found;
}

export function commandsOtherKind(clause: string, kind: ActionKind, names: readonly string[]): boolean {
  if (TOPIC[kind].test(clause) || namedIn(clause, names) || DONT_ACT.test(clause)) return false;
  const phrases = phrasesOf(clause);
  return ACTION_KINDS.some((other) => TOPIC[other].test(clause) && phrases.some((phrase) => DO[other].test(phrase)));
}

function pickQuestion(questions: readonly string[], number = 0): string | undefined {
  // Numbers start at 1. With three questions, 2 picks the second, while 5 or no number (0, so
  // index -1) falls back to the last.
  return questions[number - 1] ?? questions.at(-1);
}

function windowsOf(name: string): string[] {
  const starts = Array.from({ length: name.length - NAME_WINDOW + 1 }, (_, start) => start);
  // Windows with a space at either end are dropped. "anna lee" gives "anna", "na l" and "a le",
  // but not "nna " or " lee".
  return starts.map((start) => name.slice(start, start + NAME_WINDOW)).filter((window) => window === window.trim());
}

import { colonIn, ownLinesOf, withoutQuotations } from "@plenvaro/contracts/text";
import { anyTopic, TOPIC, topicsOf, type ActionKind } from "../words/action-kinds.ts";
import { ALTERNATIVE, OFFER_OPENING } from "../words/card-words.ts";
import {
  AFFIRM,
  CONTENT_BEGINS,
  DICTATES,
  DICTATION,
  DO,
  GOES_ON,
  HARMLESS_AFTER,
  LATER,
  ONLY_A_TIME,
} from "../words/commands.ts";
import { CONDITION, DONT_ACT, HOLD, QUESTION, REPORTED } from "../words/restraints.ts";
import { asksForCard, asQuestionAnswered } from "./card-asks.ts";
import { clausesOf, phrasesOf, type Clause } from "./clauses.ts";
import { commandsOtherKind, questionsOf } from "./scope.ts";

/** Words that tell the agent to do something. */
export interface Command {
  clause: string;
  /** It is to be done at a time to come. */
  later: boolean;
}

const QUESTION_MARK = /[?？]/g;
const HOLDS = new RegExp(HOLD, "gi");
const LIST_MARKER = /^\d{1,2}[.、)）] ?/;
const SENTENCE_END = /[。！？]|[.!?](?=\s|$)/;
/** "发出去吗？" offers it. "你发出去吗？" and "发了吗？" ask what the person does. */
const BARE_OFFER = /^[^你您]*(?<!了)吗[?？]$/;
const SENTENCE_BREAK = /[。！]|[.!] /;

/** Whether anything in the message speaks against doing this kind of action unseen. */
export function restrains(said: string, kind: ActionKind): boolean {
  // The marks are kept in the clauses, which would otherwise end before them.
  const text = withoutQuotations(said).replace(HOLDS, "").replace(QUESTION_MARK, "?_\n");
  return clausesOf(text).some((item) => {
    if (isItemOfOtherKind(item, kind)) return false;
    const clause = item.text;
    const isPutOff = phrasesOf(clause).some((phrase) => ONLY_A_TIME.test(phrase));
    return isPutOff || DONT_ACT.test(clause) || CONDITION.test(clause) || QUESTION.test(clause) || asksForCard(clause);
  });
}

/**
 * The command of this kind among the person's own words. One that names no thing, like "直接发", is about what was
 * spoken of last: in the message, or else in `earlier`.
 */
export function commandIn(said: string, kind: ActionKind, earlier = ""): Command | undefined {
  const phrases = clausesOf(ownWordsOf(said).replace(HOLDS, "")).flatMap((clause) => {
    const isOfOtherKind = commandsOtherKind(clause.text, kind, []) || isItemOfOtherKind(clause, kind);
    return phrasesOf(clause.text).map((text) => ({ text, clause, isOfOtherKind }));
  });
  const lastWord = phrases.findLastIndex(({ text, isOfOtherKind }) => !isOfOtherKind && !HARMLESS_AFTER.test(text));
  let topics = topicsOf(earlier);
  let dictatedIn: Clause | undefined;
  for (const [index, { text, clause, isOfOtherKind }] of phrases.entries()) {
    const isDictated = dictatedIn === clause;
    const named = topicsOf(text);
    // "回复她，说退款已经办好" is about a reply, and so is the "直接发" after it.
    if (named.length > 0 && !(isDictated && topics.includes(kind))) topics = named;
    const isMeant = !isOfOtherKind && (topics.length === 0 || topics.includes(kind));
    if (isMeant && index === lastWord && !(isDictated && GOES_ON.test(text)) && DO[kind].test(text)) {
      return { clause: clause.text, later: namesTime(text) };
    }
    if (REPORTED.test(text)) return undefined;
    if (DICTATION.test(text)) dictatedIn = clause;
  }
  return undefined;
}

/** The command that the person gives by saying yes to an offer of the agent: bare, or by its number. */
export function acceptedOffer(said: string, kind: ActionKind, agentTurn: string, earlier = ""): Command | undefined {
  const questions = questionsOf(withoutQuotations(agentTurn));
  const answers = clausesOf(said);
  // With two questions open, nobody knows which one a bare yes answers.
  const isBare = answers.length === 1 && questions.length === 1;
  // Beside other words, a numbered yes may belong to a pasted list.
  if (!isBare && answers.some(({ number }) => number === undefined)) return undefined;
  const accepted = answers.flatMap(({ text, number = isBare ? 1 : 0 }) =>
    AFFIRM.test(text) ? (questions[number - 1] ?? []) : [],
  );
  for (const question of new Set(accepted)) {
    const offer = question.replace(LIST_MARKER, "").split(SENTENCE_BREAK).at(-1) ?? "";
    const order = phrasesOf(offer).map(asQuestionAnswered).join("，");
    const isOffer = phrasesOf(offer).some((phrase) => OFFER_OPENING.test(phrase)) || BARE_OFFER.test(offer);
    if (!isOffer || ALTERNATIVE.test(offer) || restrains(order, kind)) continue;
    const command = commandIn(order, kind, TOPIC[kind].test(question) ? question : earlier);
    if (command) return command;
  }
  return undefined;
}

/** What is left without quoted, pasted and dictated text. Where that has no visible end, the rest is lost. */
function ownWordsOf(said: string): string {
  const own: string[] = [];
  for (const { line } of ownLinesOf(withoutQuotations(said))) {
    const colon = colonIn(line);
    const lead = line.slice(0, colon?.index);
    own.push(lead);
    if (!colon) continue;
    const rest = line.slice(colon.index + 1);
    if (colon.opensPaste || !DICTATES.test(lead) || !SENTENCE_END.test(rest) || colonIn(rest)) break;
    own.push(rest.slice(rest.search(SENTENCE_END) + 1));
  }
  return own.join("\n");
}

/** A time in what the message is to say is none for the sending. */
function namesTime(phrase: string): boolean {
  const content = phrase.search(CONTENT_BEGINS);
  return LATER.test(content < 0 ? phrase : phrase.slice(0, content));
}

/** Only an item of a list is surely about something else: the second half of "直接发。等退款到账再说" is not. */
function isItemOfOtherKind({ text, number }: Clause, kind: ActionKind): boolean {
  return number !== undefined && anyTopic(text) && !TOPIC[kind].test(text);
}

/*
 * Answers a chat question from the sources written in the prompt itself, without calling a model.
 * Source lines are scored against the visitor's last words, and the best one is quoted with its
 * reference and a confidence of 90. If no source scores, the answer is that a colleague must
 * confirm, with 20.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import { CHAT_ANSWER_CITE_INSTRUCTION } from "./answer-prompt.ts";
import { chatTokens, coverageOf } from "./tokens.ts";

const VISITOR_MARK = "访客说：";
const FENCE_TAG = /<\/?external_data>/g;
const SOURCE_LINE = /^\[(([KO])\d+)\] (.+)$/gm;
const ORDER_SCORE = 0.99;
const FIRST_SENTENCE = /^.*?(?:[。！？!?]|\.(?=\s)|$)/m;

/** What the demo's model answers to a chat question. Nothing for any other prompt. */
export function chatAnswerStubScript(messages: readonly { role: string; content: string }[]): string | undefined {
  if (!messages.some(({ content }) => content.includes(CHAT_ANSWER_CITE_INSTRUCTION))) return undefined;
  const said = messages.filter(({ role }) => role === "user").map(({ content }) => content);
  const asked = said.join("\n").split(VISITOR_MARK).at(-1) ?? "";
  const tokens = chatTokens(asked.replace(FENCE_TAG, ""));
  let best = { score: 0, ref: "", kind: "", text: "" };
  for (const [, ref = "", kind = "", text = ""] of said.join("\n").matchAll(SOURCE_LINE)) {
    // An order line gets a fixed 0.99, so a fact has to score higher to beat it; of equal scores
    // the first one stays.
    const score = kind === "O" ? ORDER_SCORE : coverageOf(tokens, chatTokens(text));
    if (score > best.score) best = { score, ref, kind, text };
  }
  if (best.score === 0) return "这个我得跟同事确认一下。\n把握：20";
  const { ref, kind, text } = best;
  const answer =
    kind === "O" ? `这一单我查到了：${cutText(text, 160)}` : cutText(FIRST_SENTENCE.exec(text)?.[0] || text, 300);
  // The closing stop makes way for the reference: "We ship daily." becomes "We ship daily[K1]。"
  return `${answer.replace(/[。.]?\s*$/, "")}[${ref}]。\n把握：90`;
}

export interface ParsedChatAnswer {
  /** As a customer may read it: without citation marks and rating. */
  text: string;
  /** How sure the model is, from 0 to 100. Absent where it didn't say. */
  self?: number;
  sentences: AnswerSentence[];
}

export interface AnswerSentence {
  text: string;
  /** In upper case, each once. */
  cited: string[];
}

const SELF_LINE =
  /^[ \t*_]*(?:把握|自评|信心|confidence|certainty|self[- ]rating)[ \t*_]*[:：][ \t*_]*([+-]?\d{1,6}(?:\.\d{1,6})?)[ \t]?(?:%|分|\/[ \t]?100)?[ \t*_。.]*$/gim;
const REF = String.raw`\s{0,3}[a-z]{0,2}\d{1,4}\s{0,3}`;
const REF_SEPARATOR = /[,，、;；/&]/;
const CITE = new RegExp(String.raw`[[【［](${REF}(?:${REF_SEPARATOR.source}${REF})*)[\]】］]`, "gi");
/** The point in "3.5" ends none. The marks that follow a sentence belong to it. */
const SENTENCE =
  /[^。！？!?；;\n]+?(?:[。！？!?；;]+|\.(?=\s|$|\[)|\n|$)(?:\s{0,3}\[[A-Z]{0,2}\d{1,4}(?:,[A-Z]{0,2}\d{1,4})*\])*/g;
const BLANKS_BEFORE_MARK = /(?<!\s)\s+(?=[。！？!?；;.,，])/g;
const TABS_BEFORE_MARK = /(?<![ \t])[ \t]+(?=[。！？!?；;.,，])/g;

/** Reads what a model answered to a prompt with `CHAT_ANSWER_CITE_INSTRUCTION`. */
export function parseChatAnswer(raw: string): ParsedChatAnswer {
  // One that rates itself twice is only as sure as its lower rating.
  const ratings = Array.from(raw.matchAll(SELF_LINE), ([, rating]) => Math.min(100, Math.max(0, Number(rating))));
  // In one spelling, so that no separator inside a mark ends a sentence.
  const answer = raw
    .replace(SELF_LINE, "")
    .replace(CITE, (_, refs: string) => `[${refsIn(refs).join(",")}]`)
    .trim();
  const sentences = (answer.match(SENTENCE) ?? []).map((sentence) => ({
    text: sentence.replace(CITE, "").replace(BLANKS_BEFORE_MARK, "").trim(),
    cited: [...new Set(Array.from(sentence.matchAll(CITE), ([, refs = ""]) => refsIn(refs)).flat())],
  }));
  return {
    text: answer
      .replace(CITE, "")
      .replace(TABS_BEFORE_MARK, "")
      .replace(/[ \t]{2,}/g, " ")
      .trim(),
    ...(ratings.length > 0 && { self: Math.min(...ratings) }),
    sentences: sentences.filter(({ text }) => text !== ""),
  };
}

function refsIn(refs: string): string[] {
  return [...new Set(refs.split(REF_SEPARATOR).map((ref) => ref.trim().toUpperCase()))];
}

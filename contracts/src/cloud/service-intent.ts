import { normalizedTextOf, textOf } from "../text/lenient.ts";

/** What people put around a request without changing what they ask for. */
const CHINESE_FILLERS = /能不能|可不可以|帮我们?|给我们?|帮忙|麻烦|我们?[想要]|一[下个份些套]|[的了吗呢吧啊个]/g;
const ENGLISH_FILLERS = new Set(
  "a an the my our your me us i we you to for of with please can could would want need like help some".split(" "),
);

const WORDS = /(\p{Script=Han}+)|(?:(?!\p{Script=Han})[\p{L}\p{N}]){1,64}/gu;

interface Wording {
  lowerCase: string;
  /** Without fillers and punctuation. Spelled words keep blanks around them, so that none is found inside another. */
  core: string;
  /** Spelled words, and each pair of neighbouring Chinese characters. */
  grams: Set<string>;
}

/** How surely a text asks for what a phrase names, from 0 to 1. */
export function serviceIntentScore(phrase: string, text: string): number {
  return intentScorer(text)(phrase);
}

/** Reads the text once for all the phrases of a catalogue. */
export function intentScorer(text: unknown): (phrase: unknown) => number {
  const said = wordingOf(text);
  return (phrase) => {
    const { lowerCase, core, grams } = wordingOf(phrase);
    if (!lowerCase || !said.lowerCase) return 0;
    if (said.lowerCase.includes(lowerCase)) return 1;
    if (!core) return 0;
    if (said.core.includes(core)) return 1;
    const shared = [...grams].filter((gram) => said.grams.has(gram));
    return Math.round((shared.length / grams.size) * 1000) / 1000;
  };
}

function wordingOf(text: unknown): Wording {
  const lowerCase = textOf(text).trim().toLowerCase();
  const core: string[] = [];
  const grams = new Set<string>();
  for (const [word, chinese] of normalizedTextOf(lowerCase).replace(CHINESE_FILLERS, "").matchAll(WORDS)) {
    if (chinese) {
      core.push(chinese);
      for (const pair of pairsOf(chinese)) grams.add(pair);
    } else if (!ENGLISH_FILLERS.has(word)) {
      const singular = word.replace(/(?<=.[^s])s$/, "");
      core.push(` ${singular} `);
      grams.add(singular);
    }
  }
  return { lowerCase, core: core.join(""), grams };
}

function* pairsOf(run: string): Generator<string> {
  let previous = "";
  for (const character of run) {
    if (previous) yield previous + character;
    previous = character;
  }
  if (previous === run) yield run;
}

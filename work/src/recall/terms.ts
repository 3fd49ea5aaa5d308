const RUN = /[a-z0-9]+|[\u3400-\u9fff\uf900-\ufaff\u3040-\u30ff]+/g;

const TIME_PHRASE = new RegExp(
  [
    String.raw`(?:最近|近|past|last)\s*\d{1,2}\s*(?:天|days?)`,
    String.raw`\d{1,2}\s*(?:天前|days?\s+ago)`,
    "[上这]个?星期|上个?月",
    "前天|昨天|今天|上周|这周|本周|这个月|本月|前几天|前些天",
    "yesterday|today|last week|this week|last month|this month",
  ].join("|"),
  "g",
);

/** No single characters but particles: most others are also part of real words. */
const FILLER =
  /帮我|给我|麻烦|找一下|查一下|找回|找找|一下|那件事|这件事|那个|这个|那次|之前|以前|上次|关于|有关|相关|我们|聊过|说过|做过|继续|[的了吗呢吧]/g;

const STOP_WORDS = new Set(
  [
    "the an and or of to in on at for with about from that this it is was were we me my our you please find one thing",
    "我 你 他 她 它 事 事情 找 和 跟 与 把 在 是 那 这",
  ].flatMap((line) => line.split(" ")),
);

/** Chinese and kana have no spaces between words, so every two neighbouring characters count as one. */
export function recallTokens(text: string): string[] {
  return [...new Set((text.toLowerCase().match(RUN) ?? []).flatMap(wordsOfRun))];
}

/** What a description is about, without when it was and without the asking. */
export function queryTerms(description: string): string[] {
  const subject = description.toLowerCase().replaceAll(TIME_PHRASE, " ").replaceAll(FILLER, " ");
  return recallTokens(subject).filter((word) => !STOP_WORDS.has(word));
}

/** Joins overlapping pairs of characters again: "供应" and "应商" become "供应商". */
export function mergeBigrams(terms: readonly string[]): string[] {
  const words: string[] = [];
  for (const term of terms) {
    const last = words.at(-1);
    const continues = !isLatin(term) && term.length === 2 && last?.endsWith(term.charAt(0));
    if (continues) words[words.length - 1] = `${last}${term.charAt(1)}`;
    else words.push(term);
  }
  return words;
}

function wordsOfRun(run: string): string[] {
  if (isLatin(run)) return run.length > 1 || /\d/.test(run) ? [run] : [];
  return run.length === 1 ? [run] : Array.from({ length: run.length - 1 }, (_, index) => run.slice(index, index + 2));
}

function isLatin(run: string): boolean {
  return /^[a-z0-9]/.test(run);
}

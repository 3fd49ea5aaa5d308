/** They say nothing about what a thing is for. */
const FILLERS: ReadonlySet<string> = new Set(
  `的 了 和 与 及 在 把 给 我 你 帮 请 是 就 要 一 个 条 一下 一个 一次 一条
   a an the of to for and or in on at my me our is it please`.split(/\s+/),
);

const words = new Intl.Segmenter("zh", { granularity: "word" });

/** Each once, in the order of the text, which may be Chinese, English or both. */
export function keyTokens(text: string): Set<string> {
  const segments = [...words.segment(text.normalize("NFKC").toLowerCase())];
  return new Set(segments.flatMap(({ segment, isWordLike }) => (isWordLike && !FILLERS.has(segment) ? segment : [])));
}

/** From 0 to 1: the share of the words of both that they have in common. */
export function keySimilarity(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const total = a.size + b.size;
  return total === 0 ? 0 : (2 * a.intersection(b).size) / total;
}

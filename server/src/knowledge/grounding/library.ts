/** One entry of what a draft may rest on. */
export interface LibraryFact {
  /** "staged": taught on an earlier draft and not promoted yet. "user_said": a person's answer for this draft. */
  kind: "policy" | "product" | "fact" | "profile" | "staged" | "user_said" | "approved_reply";
  /** That of a profile value is its label, "：" and the value. */
  text: string;
  /** Of its fact card. */
  id?: string;
  /** Its public page. */
  url?: string;
  /** Why it may not hold any more. */
  caveat?: string;
}

/** The model cites it by its tag. */
export interface TaggedFact extends LibraryFact {
  tag: string;
}

export const MOST_FACT_CHARS = 1200;

const LINE_OVERHEAD = 8;
const PRODUCT_BONUS = 3;
const WORD_OR_NUMBER = [/[a-z][a-z\d+-]+/g, /\d+(?:[.,]\d+)?[a-z%°]*/g];
const IDEOGRAPH_PAIR = /(?=([\u3400-\u9fff]{2}))/g;

export function tokensOf(text: string): Set<string> {
  const plain = text.normalize("NFKC").toLowerCase();
  const pairs = Array.from(plain.matchAll(IDEOGRAPH_PAIR), ([, pair = ""]) => pair);
  return new Set([...WORD_OR_NUMBER.flatMap((pattern) => plain.match(pattern) ?? []), ...pairs]);
}

/** The whole library where it fits. Otherwise policies get a third of the room, and the rest goes by relevance. */
export function pickLibrary(
  library: readonly LibraryFact[],
  { budget, query, product = "" }: { budget: number; query: string; product?: string | undefined },
): { facts: LibraryFact[]; whole: boolean } {
  if (library.reduce((sum, fact) => sum + sizeOf(fact), 0) <= budget) return { facts: [...library], whole: true };

  const wanted = tokensOf(`${query}\n${product}`);
  const name = product.trim().toLowerCase();
  const scoreOf = ({ text }: LibraryFact): number =>
    tokensOf(text).intersection(wanted).size + (name !== "" && text.toLowerCase().includes(name) ? PRODUCT_BONUS : 0);
  const ranked = library.map((fact) => ({ fact, score: scoreOf(fact) })).sort((a, b) => b.score - a.score);

  const taken = new Set<LibraryFact>();
  let size = 0;
  const takeWithin = (room: number, fact: LibraryFact): void => {
    if (taken.has(fact) || size + sizeOf(fact) > room) return;
    taken.add(fact);
    size += sizeOf(fact);
  };
  for (const { fact } of ranked) if (fact.kind === "policy") takeWithin(Math.floor(budget / 3), fact);
  for (const { fact, score } of ranked) if (score > 0) takeWithin(budget, fact);
  return { facts: library.filter((fact) => taken.has(fact)), whole: false };
}

function sizeOf({ text }: LibraryFact): number {
  return Math.min(text.length, MOST_FACT_CHARS) + LINE_OVERHEAD;
}

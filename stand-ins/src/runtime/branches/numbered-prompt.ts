// Moves one of the numbered items of a scheduled prompt: "① 销量 ② 退款 ③ 差评".

const CIRCLED = "①②③④⑤⑥⑦⑧⑨⑩";
const CIRCLED_MARK = new RegExp(`[${CIRCLED}]`, "g");
/**
 * The mark has to open the text or follow white space or one of these separators, so the 2 in
 * "v2.0" is not taken for an item.
 */
const ARABIC_MARK = /(?<=^|[\s:：,，;；])\d{1,2}[.、)）]\s*/g;

interface NumberedPrompt {
  head: string;
  style: "circled" | "arabic";
  items: string[];
}

function splitNumbered(prompt: string): NumberedPrompt | undefined {
  const circled = [...prompt.matchAll(CIRCLED_MARK)];
  // A single circled mark makes no list, so below two of them the arabic marks are looked for
  // instead.
  const marks = circled.length >= 2 ? circled : [...prompt.matchAll(ARABIC_MARK)];
  const [first] = marks;
  if (!first || marks.length < 2) return undefined;
  // An item runs from the end of its mark to the start of the next mark. The last has no next one,
  // and slice then goes to the end.
  const items = marks.map((mark, place) =>
    prompt
      .slice(mark.index + mark[0].length, marks[place + 1]?.index)
      .trim()
      .replace(/[，,；;。]+$/, "")
      .trim(),
  );
  return { head: prompt.slice(0, first.index), style: marks === circled ? "circled" : "arabic", items };
}

/** Nothing when the prompt has no such item. */
export function reorderNumbered(prompt: string, from: number, to: "first" | "last"): string | undefined {
  const { head, style, items } = splitNumbered(prompt) ?? {};
  const moved = items?.[from];
  if (!items || moved === undefined) return undefined;
  const others = items.toSpliced(from, 1);
  const ordered = to === "first" ? [moved, ...others] : [...others, moved];
  // Marks are given afresh by place, not moved along: with from = 1 and "first", "① 销量 ② 退款 ③ 差评"
  // becomes "① 退款 ② 销量 ③ 差评".
  const markOf = (place: number): string =>
    style === "arabic" ? `${place + 1}. ` : (CIRCLED[place] ?? `${place + 1}.`);
  return `${head}${ordered.map((item, place) => markOf(place) + item).join(" ")}`;
}

export const FIELDS = ["question", "answer", "category", "product", "language"] as const;
export type FaqField = (typeof FIELDS)[number];

// A type, since a card's payload holds it as JSON.
export type FaqColumn = {
  field: FaqField;
  /** From 0. */
  col: number;
  header: string;
};

/** As `normalizeHeader` leaves them. */
const SYNONYMS: Record<FaqField, readonly string[]> = {
  question: "问题 常见问题 标准问 提问 问法 疑问 问 question questions q".split(" "),
  answer: "答案 回答 回复 答复 解答 话术 解决方案 答 answer answers reply response solution a".split(" "),
  category: "分类 类别 类型 类目 问题分类 问题类型 问题类别 主题 category topic type questiontype".split(" "),
  product: "产品 适用产品 商品 型号 机型 product model sku".split(" "),
  language: "语言 语种 language lang locale".split(" "),
};

const HEADER_SEARCH_ROWS = 20;
/** A longer cell is a sentence that happens to hold the word. */
const MAX_HEADER_CHARS = 40;
const SCORE = { exact: 100, ending: 50, within: 20 };

export function headerScore(header: string, field: FaqField): number {
  const name = normalizeHeader(header);
  const scores = SYNONYMS[field].map((synonym) => {
    if (name === synonym) return SCORE.exact;
    if (synonym.length < 2 || !name.includes(synonym)) return 0;
    return (name.endsWith(synonym) ? SCORE.ending : SCORE.within) + synonym.length;
  });
  return Math.max(...scores);
}

/** The surest pairs first: each column has one field at most, and each field one column. */
export function guessColumns(headers: readonly string[]): FaqColumn[] {
  const pairs = FIELDS.flatMap((field) =>
    headers.map((header, col) => ({ field, col, header: header.trim(), score: headerScore(header, field) })),
  );
  const taken: FaqColumn[] = [];
  for (const { score, ...column } of pairs.sort((a, b) => b.score - a.score || a.col - b.col)) {
    if (score > 0 && !taken.some(({ field, col }) => field === column.field || col === column.col)) taken.push(column);
  }
  return taken.sort((a, b) => FIELDS.indexOf(a.field) - FIELDS.indexOf(b.field));
}

/** From 0. A title that is merged across the sheet has one distinct cell, and is passed over. */
export function findHeaderRow(rows: readonly string[][]): number | undefined {
  const index = rows.slice(0, HEADER_SEARCH_ROWS).findIndex((row) => {
    const distinct = new Set(row.map((cell) => cell.trim()).filter(Boolean));
    return distinct.size >= 2 && hasQuestionAndAnswer(guessColumns(row));
  });
  return index < 0 ? undefined : index;
}

export function hasQuestionAndAnswer(columns: readonly FaqColumn[]): boolean {
  const [questions = [], answers = []] = FIELDS.map((wanted) => columns.filter(({ field }) => field === wanted));
  return questions.length === 1 && answers.length === 1 && questions[0]?.col !== answers[0]?.col;
}

/** Without a remark in brackets, such as "（必填）". */
function normalizeHeader(header: string): string {
  if (header.trim().length > MAX_HEADER_CHARS) return "";
  const plain = header.trim().normalize("NFKC").toLowerCase();
  return plain.replace(/\([^()]*\)/g, "").replace(/[^\p{L}\p{N}]/gu, "");
}

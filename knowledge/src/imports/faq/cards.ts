/*
 * Turns the rows of a question-and-answer sheet into card proposals and compares them with the
 * stored cards. existingFaqOf reads a card back into the shape of a row, and planFaqImport then
 * sorts the rows into new, changed, unchanged and repeated ones and lists the cards whose question
 * has gone. The plan only describes: it neither stores nor retires a card. Both directions rely on
 * the same key and locator format, so faqCard and the readers must change together.
 */
import { cutText } from "@plenvaro/contracts/text";
import { type FactCard, type FactProposal, MAX_STATEMENT_CHARS, type SalesStage } from "../../cards/fact-card.ts";
import { extractFactFingerprint } from "../../fingerprints/fingerprint.ts";
import { present } from "../../store-context.ts";
import { PATH_SEPARATOR, structuredText, wordingKey } from "../wording.ts";
import { type FaqRow, variantOf } from "./rows.ts";
import { faqStage } from "./stages.ts";

export const FAQ_SUBJECT_TYPE = "faq";
const KEY_PREFIX = "faq:";

export interface FaqContext {
  owner: string;
  /** The uploader. */
  by: string;
  at: string;
  source_ref: string;
  filename: string;
}

export interface ExistingFaq extends Pick<FaqRow, "question" | "answer" | "product" | "language"> {
  id: string;
  key: string;
  status: FactCard["status"];
  locator?: string;
}

export interface FaqPlan {
  fresh: FaqRow[];
  /** It replaces several where an earlier change still waits for its approval. */
  changed: { row: FaqRow; replaces: ExistingFaq[] }[];
  same: { row: FaqRow; stored: ExistingFaq }[];
  /** Cards of a file with this name whose question is gone from it. */
  removed: ExistingFaq[];
  /**
   * Counts the rows skipped as repeats, and also those whose question leaves an empty key.
   */
  duplicates: number;
}

export function faqKey(question: string): string {
  return KEY_PREFIX + wordingKey(question);
}

export function faqCard(row: FaqRow, context: FaqContext, stage?: SalesStage): FactProposal {
  const { question, answer, category, product, language } = row;
  const { owner, by, at, source_ref: ref, filename } = context;
  const statement = faqStatement(row);
  return {
    layer: "fact",
    domain: "company",
    scope: [],
    sensitivity: "internal",
    subject: { type: FAQ_SUBJECT_TYPE, ...(category && { id: cutText(category, 60) }), key: faqKey(question) },
    statement,
    structured: { question, answer, ...present({ category, product, language }) },
    provenance: [{ source: "document", ref, locator: faqLocator(filename, row), quote: cutText(question, 200), at }],
    confidence: { value: 0.9, state: "probable" },
    valid: {},
    stage: stage ?? faqStage(row),
    fact_fingerprint: extractFactFingerprint(statement),
    owner,
    created_by: { kind: "person", id: by },
  };
}

export function existingFaqOf(card: FactCard): ExistingFaq | undefined {
  const { id, subject, status, statement, provenance } = card;
  // Cards that still wait for approval are included, so importing the same file again finds them
  // instead of proposing them twice.
  if (subject.type !== FAQ_SUBJECT_TYPE || status === "retired") return undefined;
  return {
    id,
    key: subject.key,
    question: structuredText(card, "question") ?? subject.key.replace(KEY_PREFIX, ""),
    answer: structuredText(card, "answer") ?? statement,
    product: structuredText(card, "product"),
    language: structuredText(card, "language"),
    status,
    locator: provenance[0]?.locator,
  };
}

export function planFaqImport(rows: readonly FaqRow[], existing: readonly ExistingFaq[], filename: string): FaqPlan {
  // The same question may stand once for each variant. The null character keeps the key and the
  // variant from running into each other.
  const identityOf = (key: string, faq: FaqRow | ExistingFaq) => `${key}\0${variantOf(faq)}`;
  const stored = Map.groupBy(existing, (faq) => identityOf(faq.key, faq));
  const seen = new Set<string>();
  const plan: FaqPlan = { fresh: [], changed: [], same: [], removed: [], duplicates: 0 };
  for (const row of rows) {
    const key = faqKey(row.question);
    const identity = identityOf(key, row);
    // The first row wins: a later one with the same identity is only counted, even if its answer
    // differs.
    if (key === KEY_PREFIX || seen.has(identity)) {
      plan.duplicates += 1;
      continue;
    }
    seen.add(identity);
    const known = stored.get(identity);
    // One stored card with the same answer is enough. Otherwise the row replaces every card that
    // shares its identity.
    const same = known?.find(({ answer }) => sameAnswer(answer, row.answer));
    if (!known) plan.fresh.push(row);
    else if (same) plan.same.push({ row, stored: same });
    else plan.changed.push({ row, replaces: known });
  }
  // The separator ends the name, so "faq.xls" doesn't claim the cards of "faq.xlsx". Cards from
  // other files can match a row, but are never listed as removed.
  const isOfFile = ({ locator = "" }: ExistingFaq) => (locator + PATH_SEPARATOR).startsWith(filename + PATH_SEPARATOR);
  return { ...plan, removed: existing.filter((faq) => isOfFile(faq) && !seen.has(identityOf(faq.key, faq))) };
}

/** Only spacing may differ: a point or a sign can be the whole change. */
function sameAnswer(a: string, b: string): boolean {
  // NFKC makes full-width and ordinary digits equal, while "1.5" and "15", or "-5" and "5", stay
  // different.
  const plain = (answer: string) => answer.normalize("NFKC").replace(/\s+/g, " ").trim();
  return plain(a) === plain(b);
}

function faqStatement({ question, answer, product }: FaqRow): string {
  return cutText(`问：${product ? `【${product}】` : ""}${question}\n答：${answer}`, MAX_STATEMENT_CHARS);
}

function faqLocator(filename: string, { sheet, row }: FaqRow): string {
  // The file name has to come first, since planFaqImport recognises a file's cards by it.
  return [filename, sheet, `第 ${row} 行`].join(PATH_SEPARATOR);
}

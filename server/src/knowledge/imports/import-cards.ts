/*
 * Builds the approval cards by which people decide on imports, and puts them to one person. The
 * builders only return content; `askPerson` adds the addressee and proposes it. The payload
 * carries what is needed to act on the decision later, and the `dedupe_key` is made from the
 * material or cards in question, so that asking about the same thing again gives the same key.
 * `unansweredCards` finds those still to be decided.
 */
import { type Actor, type ApprovalInput, type ApprovalItem, OPEN_APPROVAL_STATES } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import type { FactCard } from "@plenvaro/knowledge";
import { colLetter } from "@plenvaro/knowledge/files";
import type { FaqMapping, ImportBatch, ImportConflict } from "@plenvaro/knowledge/imports";
import type { Brand } from "../../assembly/brand.ts";
import { addressedToHolder } from "../../schedule/index.ts";

export const CARD_KIND = {
  /** How a model would read a sheet. */
  mapping: "knowledge_mapping",
  /** Imported cards that wait to be put in force. */
  batch: "knowledge_batch",
  conflict: "knowledge_conflict",
  recheck: "knowledge_recheck",
  toggle: "knowledge_toggle",
} as const;

/** The option of a conflict's card by which none of its statements is wrong. */
export const KEEP_ALL = "all";

/**
 * Holds the cards themselves in place of their ids, because the conflict card quotes their
 * statements and where they come from.
 */
export type Contradiction = Omit<ImportConflict, "ids"> & { cards: FactCard[] };

type CardContent = Pick<ApprovalInput, "kind" | "title" | "summary" | "payload" | "subject" | "dedupe_key"> &
  Partial<Pick<ApprovalInput, "options" | "proposer" | "evidence" | "role_id">>;

/**
 * Limits what a card shows, not what it decides on: for 320 cards `card_ids` holds all 320, and
 * `items` the first 200.
 */
const LISTED_CARDS = 200;
const FIELD_NAMES = { question: "问题", answer: "答案", category: "分类", product: "产品", language: "语言" };

/**
 * `content` is spread last, so a proposer it names takes the place of the system's.
 */
export function askPerson(brand: Brand, person: string, content: CardContent): Promise<ApprovalItem> {
  return brand.cards.propose({
    ...addressedToHolder(person),
    proposer: { kind: "system", id: "knowledge" },
    ...content,
  });
}

/**
 * The payload keeps the mappings themselves beside the readable summary, since the importer takes
 * them back as `approved` once the person has left them as they should be.
 */
export function mappingCard(uploader: Actor, source_id: string, filename: string, sheets: FaqMapping[]): CardContent {
  const readings = sheets.map(({ sheet, header_row, columns, rows }) => {
    const fields = columns.map(({ field, col }) => `${colLetter(col)} 列是${FIELD_NAMES[field]}`);
    return `「${sheet}」表头在第 ${header_row} 行，${fields.join("，")}，共 ${rows} 条`;
  });
  return {
    kind: CARD_KIND.mapping,
    title: `《${filename}》看着像问答表，这样导入对吗？`,
    summary: `${readings.join("；")}。`,
    payload: { uploader: uploader.person_id, filename, sheets },
    subject: { object: { type: "knowledge_source", id: source_id } },
    dedupe_key: `${CARD_KIND.mapping}:${source_id}`,
  };
}

/** Importing the same material again brings the open card up to date. */
export function batchCard(
  brand: Brand,
  batch: ImportBatch,
  from: { name: string; refs: string[] },
  cards: readonly FactCard[],
): CardContent {
  const { job_id, by = "" } = batch;
  const { name } = brand.server.identity.requirePerson(by);
  return {
    kind: CARD_KIND.batch,
    title: `${name} 导入了${from.name}：${cards.length} 条知识，要生效吗？`,
    summary: "批准以后，AI 回答客户时就会引用它们。",
    payload: { job_id, uploader: by, card_ids: cards.map(({ id }) => id), items: itemsOf(cards) },
    subject: { object: { type: "knowledge_import", id: job_id } },
    dedupe_key: `${CARD_KIND.batch}:${from.refs.toSorted().join(" ")}`,
  };
}

/**
 * An option has the id of its card, so the choice itself names the statement to keep, and
 * `KEEP_ALL` stands beside them. A statement whose first provenance has no locator is labelled 手写.
 */
export function conflictCard(job_id: string, { cards, topic, issue, suggestion }: Contradiction): CardContent {
  const card_ids = cards.map(({ id }) => id);
  const choices = cards.map(({ id, statement, provenance }) => ({
    id,
    label: `${cutText(statement, 200)}（${provenance[0]?.locator ?? "手写"}）`,
  }));
  return {
    kind: CARD_KIND.conflict,
    title: `资料里的说法对不上：${topic}`,
    summary: [issue, suggestion, "选一条留下，别的作废；不选就批准，是都生效。"].filter(Boolean).join("\n"),
    payload: { job_id, card_ids, items: itemsOf(cards) },
    options: [...choices, { id: KEEP_ALL, label: "都对" }],
    subject: { object: { type: "knowledge_import", id: job_id } },
    dedupe_key: `${CARD_KIND.conflict}:${card_ids.join(" ")}`,
  };
}

/** Those of this kind that a person may still decide. */
export function unansweredCards(brand: Brand, kind: CardContent["kind"]): ApprovalItem[] {
  // `deferred` is added by hand because it isn't left to the open states to include it: a card put
  // off can still be decided.
  return brand.cards.list({ state: [...OPEN_APPROVAL_STATES, "deferred"] }).filter((card) => card.kind === kind);
}

export function itemsOf(cards: readonly FactCard[]): { id: string; statement: string }[] {
  return cards.slice(0, LISTED_CARDS).map(({ id, statement }) => ({ id, statement: cutText(statement, 500) }));
}

import { placeOf, type Page, type PageQuery, type PastCardsQuery, type QueueQuery } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { CARD_OUTCOME_STATES } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { finalPayload, type CardPageFilter, type CardPlace, type Txn } from "@plenvaro/txn";
import { outwardPartsOf } from "../outward/outward-check.ts";
import { readPage } from "./paging.ts";

export const DEFAULT_PAGE_SIZE = 50;

type Whose = Pick<CardPageFilter, "workspace_id" | "person_id">;

/** The cards that wait for a person, the most urgent first. */
export function queueOf(txn: Txn, whose: Whose, { lane, kind, role_id, ...page }: QueueQuery): Page<ApprovalItem> {
  return cardPage(txn, { ...whose, order: "queue", kind, role_id, unclaimed: lane === "unclaimed" }, page);
}

/** The cards of a person that wait no more, the latest first. `zone` is the brand's time zone. */
export function pastCardsOf(txn: Txn, whose: Whose, query: PastCardsQuery, zone: string): Page<ApprovalItem> {
  const { outcome, since, until, by, position_id, kind } = query;
  const offset = Temporal.Instant.from(txn.runtime.now()).toZonedDateTimeISO(zone).offsetNanoseconds / 60e9;
  const filter = {
    ...whose,
    order: by ?? "created",
    state: outcome && CARD_OUTCOME_STATES[outcome],
    since_ms: parseWhen(since, offset, false),
    until_ms: parseWhen(until, offset, true),
    position_id,
    kind,
  } as const;
  return cardPage(txn, filter, query, query.query);
}

/** A bare date is a day in the brand's zone: its first millisecond, or its last. Nothing for what is no time. */
function parseWhen(raw: string | undefined, offsetMinutes: number, isEnd: boolean): number | undefined {
  const text = raw?.trim() ?? "";
  const time = Date.parse(text);
  if (Number.isNaN(time)) return undefined;
  if (!/^\d{4}-\d\d-\d\d$/.test(text)) return time;
  return time - offsetMinutes * 60_000 + (isEnd ? DAY_MS - 1 : 0);
}

function cardPage(
  txn: Txn,
  filter: Omit<CardPageFilter, "after" | "limit">,
  { cursor, limit = DEFAULT_PAGE_SIZE }: PageQuery,
  words?: string,
): Page<ApprovalItem> {
  const after = placeOf<CardPlace>(cursor, 3);
  const source = {
    following: (count: number) => txn.runtime.store.index.page({ ...filter, after, limit: count }),
    open(id: string) {
      const card = txn.approvals.get(id);
      return card && (words === undefined || mentions(card, words)) ? card : undefined;
    },
  };
  return readPage(source, limit, words !== undefined);
}

function mentions(card: ApprovalItem, words: string): boolean {
  const wanted = words.toLowerCase();
  return [card.title, card.summary, ...outwardPartsOf(finalPayload(card))].some((text) =>
    text.toLowerCase().includes(wanted),
  );
}

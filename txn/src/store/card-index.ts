import { isOpenApproval, type ApprovalItem, type ApprovalPriority, type ApprovalState } from "@plenvaro/contracts";
import type { Store, SyncStatement } from "@plenvaro/core";

/** Which of a person's cards are wanted, and where the page begins. */
export interface CardPageFilter {
  workspace_id: string;
  person_id: string;
  /** "queue": open cards, the most urgent first. Else all others, the latest by that time first. */
  order: "queue" | "created" | "ended";
  state?: readonly ApprovalState[];
  kind?: string;
  role_id?: string;
  /** The assignment that proposed the card. */
  position_id?: string;
  unclaimed?: boolean;
  /** Bounds of the time that orders a page of past cards. Both are included. */
  since_ms?: number;
  until_ms?: number;
  /** The place of the last card of the page before. */
  after?: CardPlace;
  limit: number;
}

/** Where a card stood in an order. It still holds when the card has moved on. */
export type CardPlace = [rank: number, time_ms: number, row: number];

const RANK: Record<ApprovalPriority, number> = { immediate: 0, queue: 1, digest: 2 };

/** Each of them is that of a partial index, whose condition `lane` repeats. */
const ORDERS = {
  queue: {
    lane: "lane = 'queue'",
    place: "rank, due_ms AS time_ms",
    after: "(rank, due_ms, rowid) > (?, ?, ?)",
    by: "rank, due_ms, rowid",
  },
  created: pastOrder("created_ms"),
  ended: pastOrder("ended_ms"),
};

function pastOrder(time: string) {
  return {
    lane: "lane = 'past'",
    place: `0 AS rank, ${time} AS time_ms`,
    after: `(${time}, rowid) < (?, ?)`,
    by: `${time} DESC, rowid DESC`,
  };
}

interface PlaceRow {
  id: string;
  rank: number;
  time_ms: number;
  row: number;
}

/** A row for each person whom a card reached, so that their lists are filtered and paged without opening a card. */
export class CardIndex {
  private readonly store: Store;
  private readonly upsert;
  private readonly leave;
  private readonly selectReached;
  private readonly selectUnknown;
  private readonly pages = new Map<string, SyncStatement<PlaceRow>>();

  constructor(store: Store) {
    this.store = store;
    this.upsert = store.prepare(`
      INSERT INTO card_index (card_id, person, workspace_id, lane, state, kind, role_id, position_id, assignee, rank,
        due_ms, created_ms, ended_ms, is_unknown) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (card_id, person) DO UPDATE SET lane = excluded.lane, state = excluded.state,
        position_id = excluded.position_id, assignee = excluded.assignee, rank = excluded.rank, due_ms = excluded.due_ms,
        ended_ms = excluded.ended_ms, is_unknown = excluded.is_unknown`);
    this.leave = store.prepare(`UPDATE card_index SET lane = NULL, is_unknown = 0
      WHERE card_id = ? AND person NOT IN (SELECT value FROM json_each(?))`);
    this.selectReached = store.prepare("SELECT 1 FROM card_index WHERE card_id = ? AND person = ?");
    this.selectUnknown = store.prepare<{ count: number }>(`SELECT
      (SELECT COUNT(DISTINCT card_id) FROM card_index INDEXED BY card_index_unknown WHERE is_unknown) +
      (SELECT COUNT(*) FROM changes WHERE status = 'unknown') AS count`);
  }

  /** Belongs in the transaction that stores the card. */
  put(item: ApprovalItem): void {
    const { id, workspace_id, state, kind, role_id, proposer, routing, created_at } = item;
    // A proposal that the precheck refused was handed to nobody.
    if (state === "blocked") return;
    const people = routing.recipients.map(({ person }) => person);
    // An unknown change is counted by its own record, which outlives giving its card up.
    const isUnknown =
      kind === "outbound_draft" && state === "apply_failed" && item.apply?.attempts.at(-1)?.result === "unknown";
    const facts = [
      workspace_id,
      isOpenApproval(item) ? "queue" : "past",
      state,
      kind,
      role_id ?? null,
      proposer.assignment_id ?? null,
      routing.assignee ?? null,
      RANK[item.priority] ?? RANK.queue,
      msOf(item.due_at ?? item.expires_at ?? created_at),
      msOf(created_at),
      msOf(item.updated_at),
      Number(isUnknown),
    ];
    for (const person of people) this.upsert.run(id, person, ...facts);
    if (item.deliveries.some(({ to }) => !people.includes(to))) this.leave.run(id, JSON.stringify(people));
  }

  hasReached(card_id: string, person_id: string): boolean {
    return this.selectReached.get(card_id, person_id) !== undefined;
  }

  /** The drafts and changes of which nobody knows whether they were carried out. */
  countUnknown(): number {
    return this.selectUnknown.get()?.count ?? 0;
  }

  page(filter: CardPageFilter): { id: string; place: CardPlace }[] {
    const { order, state, after } = filter;
    const { lane, place, by } = ORDERS[order];
    const time = order === "ended" ? "ended_ms" : "created_ms";
    const conditions: [sql: string, ...values: (string | number | undefined)[]][] = [
      ["workspace_id = ? AND person = ?", filter.workspace_id, filter.person_id],
      ["state IN (SELECT value FROM json_each(?))", state && JSON.stringify(state)],
      ["kind = ?", filter.kind],
      ["role_id = ?", filter.role_id],
      ["position_id = ?", filter.position_id],
      [`${time} >= ?`, filter.since_ms],
      [`${time} <= ?`, filter.until_ms],
    ];
    if (filter.unclaimed) conditions.push(["assignee IS NULL"]);
    if (after) conditions.push([ORDERS[order].after, ...(order === "queue" ? after : after.slice(1))]);
    const given = conditions.filter((condition) => !condition.includes(undefined));
    const text = `SELECT card_id AS id, ${place}, rowid AS row FROM card_index
      WHERE ${[lane, ...given.map(([sql]) => sql)].join(" AND ")} ORDER BY ${by} LIMIT ?`;
    const statement = this.pages.get(text) ?? this.store.prepare<PlaceRow>(text);
    this.pages.set(text, statement);
    return statement
      .all(...given.flatMap(([, ...values]) => values as (string | number)[]), filter.limit)
      .map(({ id, rank, time_ms, row }) => ({ id, place: [rank, time_ms, row] }));
  }
}

/** A proposer's `due_at` may be no time at all. */
function msOf(time: string): number {
  return Date.parse(time) || 0;
}

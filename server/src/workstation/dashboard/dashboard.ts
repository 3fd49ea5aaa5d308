/*
 * Computes what a position sees on its dashboard: a summary of counts, one block, or the result of
 * one query. Blocks and queries share a path: the name is looked up, the position's right to the
 * query's source is checked, a context is read for just the sources that the query needs, and the
 * computation runs on that context. The summary instead reads a context for the whole role view
 * and drops the sections that the position may not read.
 */
import { ApiError, type DeskPosition, type DeskSummary } from "@plenvaro/api";
import { DeckError } from "@plenvaro/deck";
import {
  assembleView,
  blockDef,
  computeBlock,
  queryDef,
  runQuery,
  type ComputedBlock,
  type DeckRange,
  type QueryContext,
  type QueryResult,
  type ViewSection,
} from "@plenvaro/deck/blocks";
import { filterCards, foldCards, type DeckCard } from "@plenvaro/deck/cards";
import type { Brand } from "../../assembly/brand.ts";
import { queryContextOf } from "./query-context.ts";
import { assertQueryAllowed, mayReadSource } from "./source-rights.ts";

/** The sections of the role's view that this position may read. */
export function sectionsOf(brand: Brand, { position_id, role_id }: DeskPosition, context: QueryContext): ViewSection[] {
  return assembleView(role_id, context).filter(({ source }) => mayReadSource(brand.server, position_id, source));
}

export async function summaryOf(
  brand: Brand,
  position: DeskPosition,
  queue: readonly DeckCard[],
  range: DeckRange,
): Promise<DeskSummary> {
  // Names no sources, so the context covers those of the role's view, and the sections and the
  // record count both draw on this one reading.
  const context = await queryContextOf(brand, position);
  const { cards, pinned_p0, counts } = filterCards(queue, { position_id: position.position_id });
  const sections = sectionsOf(brand, position, context).map(({ source, connected, blocks }) => ({
    source,
    connected,
    blocks: blocks.length,
  }));
  return {
    position,
    range,
    counts: {
      cards: counts.total,
      folded: foldCards(cards).length,
      pinned_p0: pinned_p0.length,
      customer_waiting: counts.customer_waiting,
      nobody_waiting: counts.nobody_waiting,
      sections: sections.length,
      blocks: sections.reduce((sum, { blocks }) => sum + blocks, 0),
      records: countRecords(context, range),
    },
    sections,
  };
}

export async function blockOf(
  brand: Brand,
  position: DeskPosition,
  id: string,
  range: DeckRange,
): Promise<ComputedBlock> {
  // An unknown id ends here as `not_found`, before any source is read.
  const { query } = refusingAs("not_found", () => blockDef(id));
  return computeBlock(id, await allowedContext(brand, position, query), range);
}

export async function queryOf(
  brand: Brand,
  position: DeskPosition,
  name: string,
  range: DeckRange,
): Promise<QueryResult> {
  return runQuery(name, await allowedContext(brand, position, name), range);
}

/** For looking up what a caller named. Anywhere else a `DeckError` is a fault of the tables. */
export function refusingAs<Value>(code: "not_found" | "invalid_input", lookUp: () => Value): Value {
  try {
    return lookUp();
  } catch (error) {
    if (!(error instanceof DeckError)) throw error;
    // The caller's code becomes the error's code, so the `DeckError`'s own code moves to
    // `details.reason`. Its details are spread last, so a `reason` among them would win.
    throw new ApiError(code, error.message, { details: { reason: error.code, ...error.details } });
  }
}

function allowedContext(brand: Brand, position: DeskPosition, query: string): Promise<QueryContext> {
  const { source, rows_from } = refusingAs("not_found", () => queryDef(query));
  // Has to come before the reading: `queryContextOf` drops an unreadable source silently, and the
  // caller would get a result without its data instead of a refusal.
  assertQueryAllowed(brand.server, position.position_id, source);
  return queryContextOf(brand, position, { sources: rows_from ? [source, rows_from] : [source] });
}

function countRecords(context: QueryContext, range: DeckRange): number {
  try {
    const timeline = computeBlock("records.timeline", context, range);
    // A timeline that isn't ok, or whose payload has no rows, counts as 0.
    return timeline.status === "ok" && "rows" in timeline.payload ? timeline.payload.rows.length : 0;
  } catch (error) {
    // One count that can't be had shouldn't take the home page with it.
    if (error instanceof DeckError) return 0;
    throw error;
  }
}

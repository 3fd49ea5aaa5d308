/*
 * Counts the design requests that were delivered and lists those still open. Both queries pass the
 * requests through `ofDuty` first, so a role sees only the work of its own duty. The context may
 * lack design data altogether, which gives a count over no points and a table without rows.
 */
import { designDutyOfRole } from "@plenvaro/contracts/team";
import { pointsOf, scalarFrom } from "../figures.ts";
import { textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import { dayCell, MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";
import { DESIGN_STATUS_ZH, word } from "./words.ts";

/** A role without a design duty has no rows. */
export function ofDuty<T extends { duty: string }>(rows: readonly T[] | undefined, { role_id }: QueryContext): T[] {
  // Without a duty this is undefined, which no row's text can equal, so the filter lets nothing
  // through.
  const duty = designDutyOfRole(role_id)?.id;
  return (rows ?? []).filter((row) => row.duty === duty);
}

export const DESIGN_QUERIES: readonly QueryDef[] = [
  query("design.delivered", "design", "scalar", (ctx, windows) => {
    // The empty list makes `flatMap` drop requests with no delivery time; what remains are the
    // times themselves, one for each delivery.
    const times = ofDuty(ctx.design?.requests, ctx).flatMap(({ delivered_at }) => delivered_at ?? []);
    return scalarFrom(
      pointsOf(times, (time) => time),
      windows,
    );
  }),
  query("design.open_requests", "design", "table", (ctx) => {
    // Names the two closed states rather than the open ones, so a status that is new to this code
    // shows up as open.
    const open = ofDuty(ctx.design?.requests, ctx).filter(
      ({ status }) => status !== "delivered" && status !== "cancelled",
    );
    return {
      columns: [
        textColumn("title", "需求"),
        textColumn("status", "到哪一步了"),
        textColumn("created_at", "提出"),
        textColumn("due_at", "要在哪天前"),
      ],
      rows: newestFirst(open, ({ created_at }) => created_at)
        .slice(0, MAX_ROWS)
        .map(({ title, status, created_at, due_at }) => ({
          title,
          status: word(DESIGN_STATUS_ZH, status),
          created_at: dayCell(created_at),
          due_at: dayCell(due_at),
        })),
    };
  }),
];

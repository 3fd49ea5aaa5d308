/*
 * Answers what people may read of a brand's lessons: a paged list, the pool's health, and a short
 * summary for a review. Everything is read from the pool on demand and nothing is changed. Whose
 * lessons are shown follows from the person's assignments, and only the list widens this for an
 * owner.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import type { LessonsPort } from "@plenvaro/api/routes/lessons";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { poolHealth } from "@plenvaro/learning";
import type { TimeRange } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { LearningContext } from "./learning-context.ts";

export interface LessonDesk extends LessonsPort {
  /** What the person's own work taught in the period, the most often seen first. */
  forReview(actor: Actor, period: TimeRange): JsonObject[];
}

const REVIEWED_LESSONS = 10;

export function createLessonDesk({ brand, pool }: LearningContext): LessonDesk {
  const workspace_id = brand.id;
  return {
    list(actor, { status, cursor: after, limit }) {
      // The evidence quotes drafts, which a colleague may not be allowed to see.
      const assignment_ids = holdsOwnerRole(brand.server, actor) ? undefined : assignmentsOf(brand, actor.person_id);
      // One more than asked for shows whether another page exists. With a limit of 20, finding 21
      // gives 20 items and the id of the 20th as the next cursor; finding 20 or fewer gives no
      // cursor.
      const found = pool.list({ workspace_id, assignment_ids, status, after, limit: limit + 1 });
      const items = found.slice(0, limit);
      return { items, ...(found.length > limit && { next_cursor: items.at(-1)?.id }) };
    },

    health: () => poolHealth(pool, workspace_id),

    // The pool narrows by last update, then the evidence decides: at least one piece must fall in
    // the period, which includes from and excludes to. The hits that rank the lessons are the
    // lesson's own total, not a count for the period.
    forReview: ({ person_id }, { from, to }) =>
      pool
        .list({
          workspace_id,
          assignment_ids: assignmentsOf(brand, person_id),
          status: ["pooled", "proposed", "accepted"],
          updated_since: from,
        })
        .filter(({ evidence }) => evidence.some(({ at }) => at >= from && at < to))
        .sort((a, b) => b.hits - a.hits)
        .slice(0, REVIEWED_LESSONS)
        .map(({ id, text, hits, status }) => ({ id, text, hits, status })),
  };
}

/** Those that they once had, too. */
export function assignmentsOf({ id: workspace_id, server }: Brand, person_id: string): string[] {
  // Revoked assignments are included because lessons stay filed under them; without these, a
  // leaver's lessons would not be found to archive or erase.
  return server.roles.assignments.listByPerson(person_id, { workspace_id, include_revoked: true }).map(({ id }) => id);
}

/*
 * Keeps one row of JSON for each person whose offboarding has begun, so that an interrupted one
 * can go on with its first choices and counts.
 */
import type { OffboardReport } from "@plenvaro/api";
import type { Store } from "@plenvaro/core";
import type { Succession } from "../people-slots.ts";

/** An offboarding that has begun: what was asked for, and the counts of the steps that are done. */
export interface Progress extends Pick<OffboardReport, "personal_layer" | "memory"> {
  succession: Succession;
  assignments: number;
  work: Record<"matters" | "todos", number>;
  /**
   * Absent means that the step isn't noted as done. Zero means done with nothing to move, so test
   * for undefined, not for falsy.
   */
  scheduled_tasks?: number;
  skills?: Record<"archived" | "erased", number>;
}

/** A person has at most one. */
export interface UnfinishedOffboardings {
  get(person_id: string): Progress | undefined;
  put(progress: Progress): void;
  finish(person_id: string): void;
}

export function unfinishedOffboardingsOf(store: Store): UnfinishedOffboardings {
  const get = store.prepare<{ json: string }>("SELECT json FROM offboard_progress WHERE person_id = ?");
  // Replaces the whole row, so a caller has to pass on the earlier counts with the new one.
  const put = store.prepare("INSERT OR REPLACE INTO offboard_progress (person_id, json) VALUES (?, ?)");
  const finish = store.prepare("DELETE FROM offboard_progress WHERE person_id = ?");
  return {
    get: (person_id) => get.all(person_id).map(({ json }) => JSON.parse(json) as Progress)[0],
    put: (progress) => void put.run(progress.succession.person_id, JSON.stringify(progress)),
    finish: (person_id) => void finish.run(person_id),
  };
}

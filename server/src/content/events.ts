/*
 * Writes what happens to content updates into the brand's event log as `content_update.*` events.
 * All go through logUpdate, which names the system as the actor for AUTO and otherwise the person
 * with the given id.
 */
import { ContentPackError } from "@plenvaro/skills/content";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";

export type UpdateSource = "feed" | "official";

/** In place of a person, where an update applies by itself. */
export const AUTO = "auto";

type UpdateEvent = "applied" | "rolled_back" | "resolved" | "rejected";

export function logUpdate({ events }: Brand, what: UpdateEvent, payload: JsonObject, by = AUTO): void {
  const actor = by === AUTO ? ({ kind: "system", id: "content" } as const) : ({ kind: "person", id: by } as const);
  events.append({ type: `content_update.${what}`, actor, payload });
}

export function logApplied(brand: Brand, payload: JsonObject, by: string): void {
  // The payload says no more than "person"; the id itself stands in the actor.
  logUpdate(brand, "applied", { ...payload, by: by === AUTO ? AUTO : "person" }, by);
}

/** For a failure that nobody waits for. Gives what it logged. */
export function logRejected(brand: Brand, source: UpdateSource, error: unknown): { reason: string; detail: string } {
  // A pack error brings its own reason, and anything else becomes apply_failed. No `by` is passed
  // below, so the system is the actor.
  const failure = {
    reason: error instanceof ContentPackError ? error.reason : "apply_failed",
    detail: messageOf(error),
  };
  logUpdate(brand, "rejected", { ...failure, source });
  return failure;
}

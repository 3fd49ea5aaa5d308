import { normalizeError } from "@plenvaro/api";
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";

/** Every refusal is one of these, and leaves the card as it was. */
export function notRewritten(message: string): RevisionResult {
  return { outcome: "not_rewritten", message };
}

/** What a person may be told of a failure: never a driver's own words. */
export function messageOf(error: unknown): string {
  return normalizeError(error).message;
}

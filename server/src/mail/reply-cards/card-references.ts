/*
 * Gathers strings from the payload and subject of each unfinished card into one set. They are
 * taken by shape and not by member name, so a new payload field needs no change here.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { LIVE_CARD_STATES } from "../../cards/index.ts";

const DEEPEST = 12;
const LONGEST_REFERENCE = 512;
const REFERENCE_PREFIX = /^(?:message|thread)\//;

/** All that an unfinished card may name, for pruning to leave alone. Too much does no harm: it only keeps mail. */
export function referencedByCards({ cards }: Brand): Set<string> {
  const referenced = new Set<string>();
  const unfinished = cards.list({ state: [...LIVE_CARD_STATES, "deferred", "applying", "apply_failed"] });
  for (const { payload, subject } of unfinished) {
    collectStrings(payload, referenced);
    collectStrings(subject, referenced);
  }
  return referenced;
}

function collectStrings(value: unknown, found: Set<string>, depth = 0): void {
  if (depth > DEEPEST) return;
  if (typeof value === "string") {
    // Both forms are added, since a card may hold either: "thread/abc" gives "thread/abc" and
    // "abc". Longer strings are skipped as text, not references.
    if (value !== "" && value.length <= LONGEST_REFERENCE) found.add(value).add(value.replace(REFERENCE_PREFIX, ""));
  } else if (Array.isArray(value) || isRecord(value)) {
    for (const member of Object.values(value)) collectStrings(member, found, depth + 1);
  }
}

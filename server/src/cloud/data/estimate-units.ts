/*
 * Works out how many units a request is charged for at most, which the meter multiplies by the
 * unit price. A flat call counts as one, channel emails count by distinct channel, and the rest
 * take the first size that is known, held to the ceiling.
 */
import type { DataCapabilityView } from "@plenvaro/api/routes/cloud/data";
import { YOUTUBE_CHANNEL_EMAIL_CAPABILITY } from "@plenvaro/contracts/cloud";
import { isFiniteNumber, listOf, textsOf } from "@plenvaro/contracts/lenient";

const USUAL_CEILING = 100;

/** For how many units a call will be charged at most. */
export function estimateUnits(
  { id, unit, mode, default_items, max_items: ceiling = USUAL_CEILING }: DataCapabilityView,
  input: Readonly<Record<string, unknown>>,
  max_items?: number,
): number {
  if (unit === "call") return 1;
  if (id === YOUTUBE_CHANNEL_EMAIL_CAPABILITY) {
    const channels = Array.isArray(input.channels) ? listOf(input.channels) : [input.channels];
    // Blanks are dropped and duplicates merged after trimming, so ["a", " a ", ""] counts as 1.
    return new Set(textsOf(channels).flatMap((channel) => channel.trim() || [])).size;
  }
  const limit = isFiniteNumber(input.limit) && input.limit >= 0 ? input.limit : undefined;
  const asked = mode === "async" ? max_items : limit;
  // An async task without max_items or a default, whose input has lists of 3 and 8 entries, wants
  // 8, and a ceiling of 5 makes that 5.
  const wanted = asked ?? default_items ?? (mode === "async" ? longestListIn(input) : undefined) ?? ceiling;
  return Math.min(wanted, ceiling);
}

/**
 * An empty list counts as 0, while an input without lists gives undefined and so falls through to
 * the ceiling.
 */
function longestListIn(input: Readonly<Record<string, unknown>>): number | undefined {
  const lengths = Object.values(input).flatMap((value) => (Array.isArray(value) ? value.length : []));
  return lengths.length > 0 ? Math.max(...lengths) : undefined;
}

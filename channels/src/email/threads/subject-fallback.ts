/*
 * Picks a thread for a reply from the candidates it is given, by participant, age and normalized
 * subject, and keeps no state between calls.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { normalizeSubject } from "./reply-headers.ts";

const FALLBACK_WINDOW_MS = 30 * DAY_MS;
const MOST_CANDIDATES = 20;

export interface ThreadCandidate {
  subject?: string | undefined;
  participants: readonly string[];
  updated_at: string;
}

/** For a reply whose Message-IDs name no known thread: the sender's latest thread of the same subject. */
export function pickThreadBySubject<Candidate extends ThreadCandidate>(input: {
  subject: string;
  from: string;
  at: string;
  candidates: readonly Candidate[];
}): Candidate | undefined {
  const wanted = normalizeSubject(input.subject);
  // A subject of prefixes alone, such as "Re:", normalizes to nothing and would otherwise match
  // any thread without a subject.
  if (wanted === "") return undefined;
  const sender = normalizeMailAddress(input.from);
  const earliest_ms = Date.parse(input.at) - FALLBACK_WINDOW_MS;
  // The cut comes before subjects are compared, so a match that is only the 21st newest stays
  // unfound.
  return input.candidates
    .filter(({ participants, updated_at }) => participants.includes(sender) && Date.parse(updated_at) >= earliest_ms)
    .toSorted((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at))
    .slice(0, MOST_CANDIDATES)
    .find(({ subject = "" }) => normalizeSubject(subject) === wanted);
}

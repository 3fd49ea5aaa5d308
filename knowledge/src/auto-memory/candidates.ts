import { coveredShare, ngramSet } from "../ngrams.ts";
import { cueSentences, rememberAsk } from "./asks.ts";
import type { RememberItem } from "./remember-tags.ts";

/** Something that may be worth remembering. It hasn't been screened. */
export interface AutoMemoryCandidate extends RememberItem {
  /** The person asked for it to be remembered. */
  asked: boolean;
}

export interface TurnWords {
  /** The person's own words, and nothing that came from outside. */
  brief: string;
  /** The tags of the reply. */
  items: readonly RememberItem[];
  isAutoOn: boolean;
  /** Whether cue sentences stand in when the agent marked nothing. They do, when nothing is said. */
  cueFallback?: boolean;
}

/** From this share of an ask's tokens on, a tag is the agent's wording of that ask. */
const REWORDED_SHARE = 0.4;

/** The tags, then the asks that no tag words; without either, the cue sentences. Switched off: only what was asked. */
export function memoryCandidates({ brief, items, isAutoOn, cueFallback = true }: TurnWords): AutoMemoryCandidate[] {
  const { asked, texts } = rememberAsk(brief);
  const words = (item: RememberItem, ask: string): boolean => coveredShare(ask, ngramSet(item.text)) >= REWORDED_SHARE;
  // After "记住这个", only the agent can say what was meant.
  const isAsked = (item: RememberItem): boolean =>
    asked && (texts.length === 0 || texts.some((ask) => words(item, ask)));
  const candidates = [
    ...items.map((item) => ({ ...item, asked: isAsked(item) })),
    ...texts.filter((ask) => !items.some((item) => words(item, ask))).map((text) => ({ text, asked: true })),
  ];
  if (!isAutoOn) return candidates.filter((candidate) => candidate.asked);
  if (candidates.length > 0 || !cueFallback) return candidates;
  return cueSentences(brief).map(({ text, reason }) => ({ text, kind: reason, asked: false }));
}

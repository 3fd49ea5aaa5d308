import { coveredShare, ngramSet } from "../ngrams.ts";
import { type Brief, cueSentences, ownWordsOf, rememberAsk } from "./asks.ts";
import type { RememberItem } from "./remember-tags.ts";
import { normalizeMemoryText } from "./wording.ts";

/** Something that may be worth remembering. It hasn't been screened. */
export interface AutoMemoryCandidate extends RememberItem {
  /** The person asked for it to be remembered. */
  asked: boolean;
}

export interface TurnWords {
  /** What the person wrote, and nothing that came from outside. */
  brief: Brief;
  /** The tags of the reply. */
  items: readonly RememberItem[];
  /** The model has also read somebody else's text: a mail, a file, a tool's answer. */
  hasReadOthers?: boolean;
  isAutoOn: boolean;
  /** Whether cue sentences stand in when the agent marked nothing. They do, when nothing is said. */
  cueFallback?: boolean;
}

/** From this share of an ask's tokens on, a tag is the agent's wording of that ask. */
const REWORDED_SHARE = 0.4;
/** From this share of a tag's tokens on, it says what the person said. */
const GROUNDED_SHARE = 0.5;

/** The tags, then the asks that no tag words; without either, the cue sentences. Switched off: only what was asked. */
export function memoryCandidates(turn: TurnWords): AutoMemoryCandidate[] {
  const { brief, isAutoOn, cueFallback = true } = turn;
  const { asked, texts } = rememberAsk(brief);
  const items = asked && texts.length === 0 ? turn.items : trustedTags(turn, texts);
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

/** Any text can talk a model into a tag. Once it has read another's, a tag counts only in the person's own words. */
function trustedTags({ brief, items, hasReadOthers }: TurnWords, asks: readonly string[]): readonly RememberItem[] {
  if (items.length === 0) return items;
  const own = ownWordsOf(brief);
  if (!hasReadOthers && normalizeMemoryText(own) === normalizeMemoryText([brief].flat().join("\n"))) return items;
  const said = ngramSet([own, ...asks].join("\n"));
  return items.filter(({ text }) => coveredShare(text, said) >= GROUNDED_SHARE);
}

/**
 * Holds the kind strings of the content cards, and a set to test a card's kind against.
 */
export const CONTENT_UPDATE_CARD_KIND = "content_update";
export const CONTENT_CONFLICT_CARD_KIND = "content_conflict";
export const CONTENT_DIGEST_CARD_KIND = "content_digest";

export const CONTENT_CARD_KINDS: ReadonlySet<string> = new Set([
  CONTENT_UPDATE_CARD_KIND,
  CONTENT_CONFLICT_CARD_KIND,
  CONTENT_DIGEST_CARD_KIND,
]);

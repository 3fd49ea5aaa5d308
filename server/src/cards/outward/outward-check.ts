/*
 * Gathers the texts of a payload that would go out and examines them against the context stored
 * beside them. The walk starts at the draft layer and follows only the listed keys. The word check
 * then reads all parts joined together, while repeats are looked for inside each part alone, and
 * both sets of hits end up in one result.
 */
import type { JsonValue, OutwardCheck } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { checkOutwardText, duplicateSentences, outwardCheckResult, outwardSentences } from "@plenvaro/contracts/text";
import { textOfHtml } from "@plenvaro/web-pages";
import { draftLayer, outwardContextOf, type OutwardContext } from "./outward-context.ts";

const HTML_KEYS = ["html", "body_html"];
/** Members whose text leaves the house. */
const OUT_KEYS = [
  ...HTML_KEYS,
  "subject",
  "title",
  "text",
  "body",
  "content",
  "reply",
  "message",
  "caption",
  "comment",
];
/** Members that hold more of them. */
const NEST_KEYS = ["body", "draft", "drafts", "post", "posts", "mail", "mails", "messages", "items", "variants"];

const DEEPEST = 3;
const MOST_IN_LIST = 20;
/** A line of hyphens parts versions of a text, which may well repeat each other. */
const RULE_LINE = /^[^\S\n\r\u2028\u2029]*-{3,}[^\S\n\r\u2028\u2029]*$/m;

/** The texts of a payload that would leave the house. */
export function outwardPartsOf(payload: JsonValue): string[] {
  return partsIn(draftLayer(payload), 0).filter((part) => part.trim() !== "");
}

/** Nothing for a payload without outward text. `fallbackContext` is an earlier payload of the same card. */
export function checkOutwardPayload(
  payload: JsonValue,
  at: string,
  fallbackContext?: JsonValue,
): OutwardCheck | undefined {
  const parts = outwardPartsOf(payload);
  if (parts.length === 0) return undefined;
  const { internal, public: publicTexts, known, retried } = contextOf(payload, fallbackContext);
  // Repeats are left out of this pass, because a subject echoed in the body would count in the
  // joined text. The second pass looks for them per section: "A. / --- / A." is split at the
  // hyphens and gives no hit.
  const options = { internal, public: publicTexts, commitment_known: known, duplicates: false };
  const hits = [
    ...checkOutwardText(parts.join("\n"), options).hits,
    ...parts.flatMap((part) => part.split(RULE_LINE)).flatMap((text) => duplicateSentences(outwardSentences(text))),
  ];
  return outwardCheckResult({ ok: hits.length === 0, hits }, at, { regenerated: retried });
}

function contextOf(payload: JsonValue, fallbackContext: JsonValue | undefined): OutwardContext {
  const own = outwardContextOf(payload);
  if (fallbackContext === undefined) return own;
  const fallback = outwardContextOf(fallbackContext);
  // An edited payload without internal items takes them from the earlier payload, along with its
  // `retried` mark, while the public texts of both are kept.
  const context = own.internal.length > 0 ? own : { ...fallback, public: [...own.public, ...fallback.public] };
  return { ...context, known: own.known ?? fallback.known };
}

function partsIn(value: JsonValue | undefined, depth: number): string[] {
  // Lists use up a level too: `posts` is 1, an entry 2, its `body` object 3. Strings in that body
  // are still read, but an object inside it is at 4 and yields nothing.
  if (depth > DEEPEST) return [];
  if (Array.isArray(value)) return value.slice(0, MOST_IN_LIST).flatMap((entry) => partsIn(entry, depth + 1));
  return Object.entries(membersOf(value)).flatMap(([key, member]) => {
    // `body` is in both key lists: as a string it is a text, as an object it is searched further.
    if (typeof member !== "string") return NEST_KEYS.includes(key) ? partsIn(member, depth + 1) : [];
    if (!OUT_KEYS.includes(key)) return [];
    return HTML_KEYS.includes(key) ? textOfHtml(member, { skip: ["script", "style"] }) : member;
  });
}

import type { JsonObject, JsonValue } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { INTERNAL_KINDS, type InternalItem } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";

// Stored cards carry these names: they never change.
export const OUTWARD_KNOWN_FIELD = "commitment_known";
export const OUTWARD_INTERNAL_FIELD = "outward_internal";
export const OUTWARD_PUBLIC_FIELD = "outward_public";
export const OUTWARD_RETRIED_FIELD = "outward_retried";

/** Members of a draft that the recipient knows already. */
const PUBLIC_KEYS = ["to", "to_name", "recipient_name", "brand_name", "product_name", "subreddit"];

const MOST_KNOWN = 400;
const MOST_INTERNAL = 20;
const MOST_PUBLIC = 30;

export interface OutwardInput {
  /** The keys that `commitmentKnown` gives, not the source texts. Without them promises are not judged. */
  commitment_known?: readonly string[];
  outward_context?: { internal?: readonly InternalItem[]; public?: readonly string[] };
  /** The card is a second attempt, and is not sent back again. */
  outward_retried?: boolean;
}

/** What a draft's text is examined against. */
export interface OutwardContext {
  internal: InternalItem[];
  public: string[];
  retried: boolean;
  known?: string[];
}

/** Where a payload keeps its draft: a change in what it is to bring about, a message at the top. */
export function draftLayer(payload: JsonValue): JsonObject {
  const members = membersOf(payload);
  return isRecord(members.after) && members.body === undefined ? membersOf(members.after) : members;
}

/** The members that a proposer merges into its draft. */
export function outwardFields({ commitment_known, outward_context, outward_retried }: OutwardInput): JsonObject {
  const { internal = [], public: publicTexts = [] } = outward_context ?? {};
  return {
    ...(commitment_known && { [OUTWARD_KNOWN_FIELD]: commitment_known.slice(0, MOST_KNOWN) }),
    ...(internal.length > 0 && {
      [OUTWARD_INTERNAL_FIELD]: internal.slice(0, MOST_INTERNAL).map(({ kind, text }) => ({ kind, text })),
    }),
    ...(publicTexts.length > 0 && { [OUTWARD_PUBLIC_FIELD]: publicTexts.slice(0, MOST_PUBLIC) }),
    ...(outward_retried === true && { [OUTWARD_RETRIED_FIELD]: true }),
  };
}

export function outwardContextOf(payload: JsonValue): OutwardContext {
  const draft = draftLayer(payload);
  const known = draft[OUTWARD_KNOWN_FIELD];
  return {
    internal: listOf(draft[OUTWARD_INTERNAL_FIELD]).filter(isInternalItem),
    public: [...listOf(draft[OUTWARD_PUBLIC_FIELD]), ...PUBLIC_KEYS.map((key) => draft[key])].filter(isText),
    retried: draft[OUTWARD_RETRIED_FIELD] === true,
    ...(Array.isArray(known) && { known: known.filter(isText) }),
  };
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isInternalItem(entry: unknown): entry is InternalItem {
  return isRecord(entry) && isText(entry.text) && INTERNAL_KINDS.some((kind) => kind === entry.kind);
}

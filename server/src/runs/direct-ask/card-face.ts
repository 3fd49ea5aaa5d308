/*
 * Turns tool inputs and cards into the few words a person would know them by: names for the target
 * of a call, the recipients and subject of a mail, and the fields of a preview. The JSON comes in
 * several shapes, so each function tries the places where a text may stand and passes over those
 * without one.
 */
import type { ApprovalItem, JsonObject, JsonValue } from "@plenvaro/contracts";
import { changeReferenceOf, membersOf, textOf, type CardContent } from "@plenvaro/contracts/cards";
import { cutText } from "@plenvaro/contracts/text";

const NAME_KEYS = [
  "title",
  "points",
  "subreddit",
  "name",
  "product",
  "product_title",
  "handle",
  "creator_id",
  "subject",
  "to",
  "page_title",
  "collection",
];
const OPENING_AS_NAME = 60;

export interface MailFace {
  to: string[];
  subject: string;
}

/** The names by which the person could have meant the target of a call. */
export function namesOf(input: JsonObject): string[] {
  const names = NAME_KEYS.flatMap((key) => {
    const value = input[key];
    // A single value is trimmed, and a blank one becomes an empty list, which `flatMap` drops.
    return Array.isArray(value) ? value.flatMap((entry) => textOf(entry) ?? []) : textOf(value)?.trim() || [];
  });
  // The opening of the text serves as one more name, cut by `OPENING_AS_NAME`.
  const text = textOf(input.text) ?? textOf(input.body);
  return text ? [...names, cutText(text, OPENING_AS_NAME)] : names;
}

export function mailFace({ payload }: Pick<ApprovalItem, "payload">): MailFace {
  // `to` may be a text, a list or an object with an `id`. All three readings are tried, and those
  // that don't fit add nothing.
  const { recipients, compose_to, to, body, subject } = membersOf(payload);
  const contact = textOf(membersOf(to).id);
  const addresses = [
    ...addressesIn(recipients),
    textOf(compose_to),
    textOf(to),
    ...addressesIn(to),
    contact?.includes("@") ? contact : undefined,
  ];
  // The set drops exact repeats and keeps the order, so two spellings of one address both stay.
  return {
    to: [...new Set(addresses.flatMap((address) => address || []))],
    subject: textOf(membersOf(body).subject) ?? textOf(subject) ?? "",
  };
}

/** A mail in a few words, for a note. */
export function faceOf({ to, subject }: MailFace): string {
  return `给 ${to.join("、")} 的邮件${subject === "" ? "" : `「${subject}」`}`;
}

/** The post that the card would publish. */
export function socialPostAfterOf(card: CardContent): JsonObject | undefined {
  const change = changeReferenceOf(card);
  // A change of any other kind gives undefined, and the preview then reads the card's payload
  // instead.
  return change?.kind === "social_post" ? membersOf(change.after) : undefined;
}

/** What the person is shown when asked to confirm in the conversation. */
export function draftPreviewOf(card: CardContent): Record<string, string> {
  const post = socialPostAfterOf(card);
  const { reddit, body, hold_until } = membersOf(card.payload);
  const { subject, text } = membersOf(body);
  const fields = post
    ? { channel: post.channel, account_id: post.account_id, text: post.body, scheduled_at: post.scheduled_at }
    : { subreddit: membersOf(reddit).subreddit, title: subject, text, scheduled_at: hold_until };
  // Only texts are kept, so a post without a time has no `scheduled_at` key.
  return Object.fromEntries(
    Object.entries(fields).filter((field): field is [string, string] => typeof field[1] === "string"),
  );
}

function addressesIn(list: JsonValue | undefined): (string | undefined)[] {
  // An entry is either the address itself or an object with an `email`.
  return Array.isArray(list) ? list.map((entry) => textOf(entry) ?? textOf(membersOf(entry).email)) : [];
}

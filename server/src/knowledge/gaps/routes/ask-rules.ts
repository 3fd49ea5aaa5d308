/*
 * Defines the ways to ask a colleague and settles which of them a question takes. Loose input
 * becomes a channel with just the keys of its kind, and the other code branches on that `kind`. A
 * rule ties a list of channels to an optional role and category, and at most one rule is picked
 * for a question. Nothing here keeps state or contacts a channel.
 */
import { recordOf, singleSpaced } from "@plenvaro/contracts/lenient";
import { normalizeAskCategory } from "@plenvaro/contracts/text";

export type SheetChannel = { kind: "sheet"; url: string; title?: string };
export type DmChannel = { kind: "feishu_dm"; name: string; email?: string; mobile?: string; open_id?: string };
export type GroupChannel = { kind: "feishu_group"; name: string; chat_id?: string };

/** One way to ask a colleague. */
export type AskChannel = SheetChannel | DmChannel | GroupChannel;

/** Whom to ask. Without a role or a category it covers all of them. */
export interface AskRule {
  id: string;
  channels: AskChannel[];
  role_id?: string;
  category?: string;
  created_at: string;
}

export const DEFAULT_SHEET_TITLE = "问题登记表";

const MOST_CHARS = 500;

/** Reads a channel from untrusted input. */
export function channelOf(value: unknown): AskChannel | undefined {
  const given = recordOf(value);
  // Blank texts and those over 500 characters are left out, not shortened. Without a usable `url`
  // or `name` there is no channel at all, while a missing `title` or `email` just leaves that key
  // away.
  const usable = <Key extends string>(...keys: Key[]): Partial<Record<Key, string>> => {
    const texts = keys.map((key) => [key, singleSpaced(given[key])] as const);
    return Object.fromEntries(texts.filter(([, text]) => text !== "" && text.length <= MOST_CHARS)) as never;
  };
  const { kind } = given;
  const { url, name } = usable("url", "name");
  if (kind === "sheet" && url) return { kind, url, ...usable("title") };
  if (kind === "feishu_dm" && name) return { kind, name, ...usable("email", "mobile", "open_id") };
  if (kind === "feishu_group" && name) return { kind, name, ...usable("chat_id") };
  return undefined;
}

export function channelLabel(channel: AskChannel): string {
  if (channel.kind === "sheet") return `登记到《${channel.title ?? DEFAULT_SHEET_TITLE}》`;
  return channel.kind === "feishu_dm" ? `飞书私信 ${channel.name}` : `飞书群「${channel.name}」`;
}

/** Whether both lead to the same sheet, person or group. */
export function isSameChannel(a: AskChannel, b: AskChannel): boolean {
  // A person goes by email, then mobile, then name. Ids are not compared, so a channel still
  // equals its earlier self after a lookup has added `open_id` or `chat_id`.
  const addressOf = (channel: AskChannel): string => {
    if (channel.kind === "sheet") return channel.url;
    return channel.kind === "feishu_dm" ? (channel.email ?? channel.mobile ?? channel.name) : channel.name;
  };
  return a.kind === b.kind && addressOf(a) === addressOf(b);
}

/** The most specific rule, a category counting more than a role. Among equals, the newest. */
export function matchRule(
  rules: readonly AskRule[],
  want: Pick<AskRule, "role_id" | "category">,
  custom: readonly string[],
): AskRule | undefined {
  const canonical = (category = ""): string =>
    (normalizeAskCategory(category, custom) ?? category).trim().toLowerCase();
  // Category and role give 3, category alone 2, role alone 1, and a general rule 0.
  const scoreOf = ({ category, role_id }: AskRule): number => (category ? 2 : 0) + (role_id ? 1 : 0);
  // The filters make a new array, so sorting leaves the caller's rules in place. Ties compare
  // `created_at` as text, which needs one format that sorts by time.
  return rules
    .filter(({ channels }) => channels.length > 0)
    .filter(({ role_id }) => !role_id || role_id === want.role_id)
    .filter(({ category }) => !category || canonical(category) === canonical(want.category))
    .sort((a, b) => scoreOf(b) - scoreOf(a) || b.created_at.localeCompare(a.created_at))[0];
}

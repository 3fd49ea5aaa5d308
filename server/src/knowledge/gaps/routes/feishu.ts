/*
 * Finds a person or a group in Feishu and sends them a text. Sending starts with the same lookup
 * that can be used alone to test a channel, and that lookup skips the network when the channel
 * already carries an id. Failures of the client are returned as an `AskFailure` with a cause, a
 * fix and the sheet as another route. A successful result carries the channel with its id, so a
 * caller that keeps it spares the next lookup.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { channelLabel, type DmChannel, type GroupChannel } from "./ask-rules.ts";

export type FeishuErrorClass = "not_configured" | "auth" | "permission" | "not_found" | "transient";
export type FeishuAnswer = { ok: true; data: unknown } | { ok: false; error: FeishuErrorClass; message: string };

/** The brand's client of the open API. `data` is that member of the answer. */
export interface FeishuClient {
  call(method: "GET" | "POST", path: string, body?: JsonObject): Promise<FeishuAnswer>;
}

export interface AskFailure {
  ok: false;
  error: string;
  /** How to connect the channel. */
  fix: string;
  /** Proposes another route. */
  fallback?: string;
}

type Chat = DmChannel | GroupChannel;
type Resolved = { ok: true; channel: Chat; receive_id: string };

export const NO_FEISHU: FeishuClient = { call: async () => ({ ok: false, error: "not_configured", message: "" }) };

const SHEET_FALLBACK = "也可以先登记到一张在线表格，把链接发我就行。";
/**
 * The causes have no full stop, because `failureOf` puts the client's message and the stop after
 * them. The `Record` type demands an entry for each error class.
 */
const FAILURES: Record<FeishuErrorClass, [cause: string, fix: string]> = {
  not_configured: ["这个品牌还没接飞书", "在「消息渠道」里接上飞书应用。"],
  auth: ["飞书不认这个应用的凭证", "在「消息渠道」里重新填应用的 App ID 和 App Secret。"],
  permission: ["飞书应用没有这个权限", "在飞书开放平台给应用开通发消息和查通讯录的权限，再发布一版。"],
  not_found: ["飞书里找不到对方", "确认对方在应用的可用范围里。"],
  transient: ["飞书暂时没应答", "过一会儿让我再试。"],
};

/** Names of groups and of columns are compared without case, blanks and punctuation. */
export function plainName(name: string): string {
  // NFKC turns full-width forms into plain ones first, so "Ｋ１ 群（售后）" and "k1群售后" compare equal.
  // Symbols such as "+" are not punctuation here and stay.
  return name
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[\s\p{P}]/gu, "");
}

export function createGapAskFeishu(client: FeishuClient) {
  async function findPerson(channel: DmChannel): Promise<Resolved | AskFailure> {
    const { name, email, mobile, open_id } = channel;
    if (open_id) return { ok: true, channel, receive_id: open_id };
    const fix = "把他在飞书里用的邮箱或手机号告诉我。";
    const unknown: AskFailure = { ok: false, error: `飞书里没找到 ${name}。`, fix, fallback: SHEET_FALLBACK };
    // The lookup takes an email or a mobile number. A name alone can't be resolved, so the answer
    // asks for one of the two without calling the API.
    if (!email && !mobile) return unknown;
    const wanted = { ...(email && { emails: [email] }), ...(mobile && { mobiles: [mobile] }) };
    const answer = await client.call("POST", "/open-apis/contact/v3/users/batch_get_id?user_id_type=open_id", wanted);
    if (!answer.ok) return failureOf(channel, answer);
    // `user_id` holds an open_id here, as the query asks for that type. Entries without one are
    // passed over, and if both email and mobile were given, the first id found is used.
    const found = recordsOf(recordOf(answer.data).user_list)
      .map(({ user_id }) => textOf(user_id))
      .find(Boolean);
    return found ? { ok: true, channel: { ...channel, open_id: found }, receive_id: found } : unknown;
  }

  async function findGroup(channel: GroupChannel): Promise<Resolved | AskFailure> {
    const { name, chat_id } = channel;
    if (chat_id) return { ok: true, channel, receive_id: chat_id };
    const answer = await client.call("GET", "/open-apis/im/v1/chats?page_size=100");
    if (!answer.ok) return failureOf(channel, answer);
    const wanted = plainName(name);
    // A name of nothing but punctuation would be part of every group's.
    const chats = wanted === "" ? [] : recordsOf(recordOf(answer.data).items);
    // An exact name goes before a partial one: "售后" picks the group "售后" even if "售后二群" comes
    // first in the list.
    const chat =
      chats.find((one) => plainName(textOf(one.name)) === wanted) ??
      chats.find((one) => plainName(textOf(one.name)).includes(wanted));
    const found = textOf(chat?.chat_id);
    if (found) return { ok: true, channel: { ...channel, chat_id: found }, receive_id: found };
    const fix = `在飞书里打开「${name}」→ 设置 → 群机器人 → 添加机器人，选「消息渠道」接的那个应用。`;
    return { ok: false, error: `机器人不在叫「${name}」的群里。`, fix, fallback: SHEET_FALLBACK };
  }

  const resolve = (channel: Chat) => (channel.kind === "feishu_dm" ? findPerson(channel) : findGroup(channel));

  /** The channel comes back with the id that was found for it. */
  async function send(to: Chat, text: string): Promise<{ ok: true; channel: Chat; message_id: string } | AskFailure> {
    const resolved = await resolve(to);
    if (!resolved.ok) return resolved;
    const { channel, receive_id } = resolved;
    // The id type must fit what `resolve` returned: an open_id for a person, a chat_id for a
    // group.
    const path = `/open-apis/im/v1/messages?receive_id_type=${to.kind === "feishu_dm" ? "open_id" : "chat_id"}`;
    // The API expects `content` as a JSON string inside the JSON body, hence the second encoding.
    const answer = await client.call("POST", path, { receive_id, msg_type: "text", content: JSON.stringify({ text }) });
    if (!answer.ok) return failureOf(to, answer);
    const message_id = textOf(recordOf(answer.data).message_id);
    // A reply is matched to its question by the message id, so an answer without one counts as a
    // failure.
    return message_id
      ? { ok: true, channel, message_id }
      : failureOf(to, { error: "transient", message: "飞书没回消息 id" });
  }

  return { resolve, send };
}

function failureOf(channel: Chat, { error, message }: { error: FeishuErrorClass; message: string }): AskFailure {
  // An empty message adds no brackets. With `NO_FEISHU`, the group "售后" gives
  // "飞书群「售后」：这个品牌还没接飞书。".
  const [cause, fix] = FAILURES[error];
  const detail = message === "" ? "" : `（${message}）`;
  return { ok: false, error: `${channelLabel(channel)}：${cause}${detail}。`, fix, fallback: SHEET_FALLBACK };
}

/*
 * Turns a payload that passes the direct-message guard into an open key-value section on where the
 * answer goes. Any other payload gives no section and leaves `consumed` untouched. On a match, the
 * keys in CONSUMED are marked in the shared set, even those without a row here, so
 * `buildPayloadSections` skips them if it gets the same set afterwards.
 */
import { recordOf } from "@plenvaro/contracts/lenient";
import { isSocialDmReplyPayload } from "@plenvaro/contracts/social";
import { type Fields, firstText, tableOf } from "../fields.ts";
import type { KvSection } from "./section.ts";

const SURFACE_LABELS = tableOf({
  dm: "私信",
  chat: "聊天",
  chat_request: "消息请求",
  message_request: "消息请求",
  modmail: "版主信箱",
});

const CONSUMED = [
  "form",
  "dm_origin",
  "thread_id",
  "message_id",
  "to",
  "approved_draft_hash",
  "zh_slots",
  "inbound_at",
];

/** From which account, to whom and on which platform the answer to a direct message goes. */
export function buildSocialDmOriginSection(payload: Fields, consumed: Set<string>): KvSection | undefined {
  if (!isSocialDmReplyPayload(payload)) return undefined;
  const { platform, account_id, counterpart_handle } = payload.dm_origin;
  const origin = recordOf(payload.dm_origin);
  const ownHandle = firstText(origin.account_handle);
  const surface = firstText(origin.surface);
  // Rows appear in the order written here, and the flatMap drops a row whose value is missing or
  // empty. A surface without a label is shown as its raw word.
  const rows = Object.entries({
    私信渠道: platform,
    本方账号: ownHandle ? mention(ownHandle) : account_id,
    对方账号: mention(counterpart_handle),
    会话形态: SURFACE_LABELS.get(surface) ?? surface,
    发送前置: origin.requires_accept_before_send === true ? "发送前需先接受消息请求" : undefined,
    回复窗口截止: firstText(origin.window_expires_at),
  }).flatMap(([label, value]) => (value ? [{ label, value }] : []));
  for (const key of CONSUMED) consumed.add(key);
  return { id: "dm_origin", kind: "kv", title: "私信来源", rows, default_open: true };
}

function mention(handle: string): string {
  return handle.startsWith("@") ? handle : `@${handle}`;
}

/*
 * Finds the account by connection id and builds a base view of address and sender name. An account
 * on another transport than the Gmail connector gets that view alone. For the connector, the
 * send-as status is awaited and other known aliases are added.
 */
import { ApiError } from "@plenvaro/api";
import { SEND_AS_HOWTO } from "@plenvaro/channels/gmail";
import type { Mail } from "../../mail.ts";

/** Under which name and address a connected mailbox sends. */
export async function senderViewOf(
  { mailboxes, channels }: Mail,
  connection_id: string,
  options?: { force?: boolean },
) {
  const account = mailboxes.mailAccounts().find((one) => one.connection_id === connection_id);
  if (!account) throw new ApiError("not_found", "这条连接不是一只已连的邮箱");
  const { address, send_as } = account;
  const sender_name = channels.senderNameOf(connection_id);
  const view = {
    connection_id,
    address,
    ...(sender_name && { sender_name, sender_name_is_default: !account.sender_name }),
  };
  if (account.transport !== "gmail_connector") return view;
  const status = await channels.verifySendAs(connection_id, options);
  const candidates = mailboxes.knownMailSendAs(connection_id).filter((alias) => alias !== address);
  // The how-to is added only when a status exists and its state isn't "ok".
  return {
    ...view,
    ...(candidates.length > 0 && { candidates }),
    send_as,
    send_as_status: status && { ...status, ...(status.state !== "ok" && { how_to: SEND_AS_HOWTO }) },
  };
}

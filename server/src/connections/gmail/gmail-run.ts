import { type Connect, isConnectAdapterError, withServiceNamespaces } from "@plenvaro/connect-adapter";
import { ChannelError, NotSentError } from "@plenvaro/channels/delivery";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { textOf } from "@plenvaro/contracts/lenient";
import { GMAIL_ACTIONS, type GmailRun } from "@plenvaro/channels/gmail";
import type { RoleTokenCache } from "../role-tokens.ts";

/** Under this name the brand's own mail reaches the runtime. */
const MAIL_ASSIGNMENT = "asg_mail";

/** For a mail with large attachments, and a listing that fetches each of its mails. */
const TIMEOUT_MS = 2 * MINUTE_MS;

const LATER: ReadonlySet<string> = new Set(["provider_unavailable", "rate_limited", "timeout"]);

/** Runs Gmail's actions on one connection, with failures as the mail channels understand them. */
export function createGmailRun(
  { connect, tokens }: { connect: Connect; tokens: RoleTokenCache },
  connection: string,
): GmailRun {
  const { gmail } = withServiceNamespaces(connect);
  return async (action, input) => {
    const act = gmail?.[action.slice(action.indexOf(".") + 1)];
    if (!act) throw new ChannelError("not_implemented", `Gmail 没有 ${action}`);
    try {
      const call = (token: string) => act(input, { token, connection, timeoutMs: TIMEOUT_MS });
      return (await tokens.withToken(MAIL_ASSIGNMENT, "role-apply", call)).data;
    } catch (error) {
      if (!isConnectAdapterError(error)) throw error;
      const { code, message, details } = error;
      if (code === "unauthenticated") throw new ChannelError("unauthenticated", message, undefined, { cause: error });
      if (action !== GMAIL_ACTIONS.send || details?.outcome === "unknown") throw error;
      const token = textOf(details?.runtime_error_code) || code;
      throw new NotSentError(message, { retryable: LATER.has(code), token });
    }
  };
}

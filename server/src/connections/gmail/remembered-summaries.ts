import { GMAIL_ACTIONS, type GmailRun } from "@plenvaro/channels/gmail";
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";

type Summary = Record<string, unknown>;

const REMEMBERED = 5_000;
/** So many new mails are asked for one by one. More of them come with a whole page. */
const FEW = 10;

/**
 * Gmail gives a summary only mail by mail, and a mailbox is listed again every minute: what was summed up once is
 * remembered. Labels may have changed since, which the search itself looks at.
 */
export function rememberingSummaries(run: GmailRun): GmailRun {
  const byId = new Map<string, Summary>();
  const remember = (summary: Summary): void => {
    byId.set(textOf(summary.messageId), summary);
    for (const oldest of byId.keys()) {
      if (byId.size <= REMEMBERED) return;
      byId.delete(oldest);
    }
  };

  return async (action, input) => {
    if (action !== GMAIL_ACTIONS.list || input.detail !== "summary") return run(action, input);
    const page = recordOf(await run(action, { ...input, detail: "ids" }));
    const ids = recordsOf(page.messages).map(({ messageId }) => textOf(messageId));
    const unknown = ids.filter((id) => !byId.has(id));
    if (unknown.length > FEW) {
      const whole = await run(action, input);
      recordsOf(recordOf(whole).messages).forEach(remember);
      return whole;
    }
    for (const messageId of unknown) {
      remember(recordOf(await run(GMAIL_ACTIONS.fetch, { messageId, format: "metadata" })));
    }
    return { ...page, messages: ids.flatMap((id) => byId.get(id) ?? []) };
  };
}

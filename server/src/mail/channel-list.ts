import { openChannel, type Channel } from "./channel.ts";
import type { MailContext } from "./mail-context.ts";
import type { MailAccount } from "./mailboxes/mailboxes.ts";

/** One channel for each of the brand's mailboxes. */
export class ChannelList {
  private readonly context: MailContext;
  private channels: Channel[] = [];

  constructor(context: MailContext) {
    this.context = context;
  }

  /** A channel whose mailbox has changed is built anew. What the old one has under way, it finishes. */
  refresh(): readonly Channel[] {
    this.channels = this.context.mailboxes.mailAccounts().map((account) => {
      const kept = this.channels.find((channel) => fingerprintOf(channel.account) === fingerprintOf(account));
      return kept ?? openChannel(this.context, account);
    });
    return this.channels;
  }

  /** By connection id or address. */
  find(mailbox: string): Channel | undefined {
    const name = mailbox.trim().toLowerCase();
    return this.refresh().find(({ account }) => account.connection_id === mailbox || account.address === name);
  }

  async close(): Promise<void> {
    await Promise.all(this.channels.map(({ adapter }) => adapter.stop()));
  }
}

function fingerprintOf(account: MailAccount): string {
  return JSON.stringify({ ...account, mailer: undefined });
}

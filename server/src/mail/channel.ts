/*
 * Wires one mailbox together. The transport supplies a source for each folder and a mailer; the
 * adapter reads the inbox and sends through them, and the pipeline hands each inbound event to
 * `answerInbound`. The adapter and the returned channel share one `folders` variable, which stays
 * undefined until `listFolders` has succeeded once.
 */
import { ChannelInboundPipeline } from "@plenvaro/channels/delivery";
import {
  EmailChannelAdapter,
  ImapMailSource,
  listSyncFolders,
  SmtpMailer,
  type SyncFolders,
} from "@plenvaro/channels/email";
import { AGENT_FOLDERS, folderKindOf } from "@plenvaro/channels/messages";
import { SUPPORT_ROLE_ID } from "./feature.ts";
import { answerInbound } from "./inbound/answer-inbound.ts";
import { EMAIL_ACTOR, type MailContext } from "./mail-context.ts";
import type { MailAccount } from "./mailboxes/mailboxes.ts";
import type { Transport } from "./slots.ts";

export const INBOX = "INBOX";

/** One mailbox: how it is read, how its mail gets to a run, and how it sends. */
export interface Channel extends Transport {
  account: MailAccount;
  adapter: EmailChannelAdapter;
  pipeline: ChannelInboundPipeline;
  /** Nothing until they have been listed. */
  readonly folders: SyncFolders | undefined;
  /** When the mailbox can't be reached, what was listed before stays. */
  listFolders(): Promise<void>;
}

export function openChannel(context: MailContext, account: MailAccount): Channel {
  const { brand, stores } = context;
  const transport = transportOf(context, account);
  // The adapter reads the inbox alone. Other folders are reached through the channel's own
  // `sourceOf`.
  const source = transport.sourceOf(INBOX);
  const report = (error: unknown): void => brand.server.report(`the mailbox ${account.connection_id}`, error);
  let folders: SyncFolders | undefined;

  const adapter = new EmailChannelAdapter({
    clock: brand.clock,
    address: account.address,
    sender_name: account.sender_name,
    send_as: account.send_as,
    source,
    mailer: transport.mailer,
    outbox: context.outbox,
    messages: context.messages,
    threads: context.threads,
    rawStore: context.raw,
    classify_sub_channel: context.slots.classifySubChannel,
    mailbox_state: stores.mailbox,
    support_mailbox: account,
    archive_folder: AGENT_FOLDERS.support,
    // A getter, because the folders are listed after the adapter is built. The server's own mark
    // for a folder outranks a guess from its path, and "Sent" serves while nothing is listed or no
    // folder fits.
    get sent_archive_folder() {
      return folders?.folders.find((path) => (folders?.special.get(path) ?? folderKindOf(path)) === "sent") ?? "Sent";
    },
    sent_archive_enabled: account.sent_copy,
    on_error: report,
    on_mailbox_action: context.noteMailboxAction,
    on_folder_fault: context.noteFolderFault,
  });

  const pipeline = new ChannelInboundPipeline({
    clock: brand.clock,
    workspace_id: brand.id,
    adapters: [adapter],
    queue: stores.queue,
    dedupe: stores.dedupe,
    intake: stores.intake,
    // Every mail of this pipeline goes to the support role, which `answerInbound` turns into the
    // person who holds it.
    route: () => SUPPORT_ROLE_ID,
    onEvent: (event) => answerInbound(context, event),
    events: (type, { id }, payload) =>
      brand.events.append({ type, actor: EMAIL_ACTOR, subject: { type: "inbound_event", id }, payload }),
  });

  return {
    ...transport,
    account,
    adapter,
    pipeline,
    // Read anew at each access. A copy of the channel made with a spread would keep the value of
    // that moment.
    get folders() {
      return folders;
    },
    async listFolders() {
      // Reading the mailbox fails in the same way next, and says so.
      folders = (await listSyncFolders(source).catch(() => undefined)) ?? folders;
    },
  };
}

/**
 * A Gmail connector account brings its own source and mailer. For other accounts both are built
 * here from the IMAP and SMTP settings, with the mailboxes as the store of credentials.
 */
function transportOf({ mailboxes: credentials }: MailContext, account: MailAccount): Transport {
  if (account.transport === "gmail_connector") {
    return { sourceOf: (folder) => account.sourceOf(folder), mailer: account.mailer };
  }
  const { connection_id, imap, smtp } = account;
  const source = new ImapMailSource({ config: { ...imap, connection_id }, credentials });
  return {
    // The folders share the one IMAP source instead of each building its own from the settings.
    sourceOf: (folder) => source.inFolder(folder),
    mailer: new SmtpMailer({ config: { ...smtp, connection_id }, credentials }),
  };
}

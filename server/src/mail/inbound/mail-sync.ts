import { MailboxSync, type HandOver, type SyncAccount, type SyncReport } from "@plenvaro/channels/email";
import { triageInputOf, triageMessage, type DeskRoute, type MessageRecord } from "@plenvaro/channels/messages";
import { INBOX, type Channel } from "../channel.ts";
import type { Road } from "../channels.ts";
import { SUPPORT_ROLE_ID } from "../feature.ts";
import { closeAnsweredCards } from "../reply-cards/outside-reply.ts";
import { holderOfRole } from "./desks.ts";

/** Keeps the message store a copy of the mailboxes, with the inbox's hooks on the way. */
export function createMailboxSync(road: Road): MailboxSync {
  const { brand, messages } = road;
  return new MailboxSync({
    workspace_id: brand.id,
    clock: brand.clock,
    accounts: () => road.list.refresh().map((channel) => syncAccountOf(road, channel)),
    state: road.stores.mailbox,
    store: messages,
    rawStore: road.raw,
    threads: road.threads,
    outbox: road.outbox.store,
    async triage(record, mode) {
      const inbox = await road.inbox();
      if (inbox.triage) return inbox.triage(record, mode);
      const rules = { messageRules: messages.messageRules(), senderRules: messages.senderRules() };
      return triageMessage(triageInputOf(record), { at: brand.clock.now(), desks: openDesks(road), ...rules });
    },
    async handOver(mail) {
      const inbox = await road.inbox();
      return inbox.handOver ? inbox.handOver(mail) : handToSupport(road, mail);
    },
    async on_stored(record, mode) {
      if (!mode.historical) await closeAnsweredCards(road, record);
      await (await road.inbox()).onStored?.(record, mode);
    },
    on_mailbox_action: road.noteMailboxAction,
    on_folder_fault: road.noteFolderFault,
    on_error: (error) => brand.server.report("syncing a mailbox", error),
  });
}

/** One round, over the folders as they are now: a desk's folder may have been made since the last. */
export async function syncMailboxes(road: Road, sync: MailboxSync): Promise<SyncReport> {
  await Promise.all(road.list.refresh().map((channel) => channel.listFolders()));
  return sync.sync();
}

/** The desks that can take mail now. */
export function openDesks({ brand }: Road): DeskRoute[] {
  return holderOfRole(brand, SUPPORT_ROLE_ID) ? ["support"] : [];
}

/** Takes a person's mail that was sorted to support, while somebody holds that desk. */
export async function handToSupport(
  road: Road,
  { record, raw, may_start_run }: HandOver,
): Promise<DeskRoute | undefined> {
  if (record.triage.route !== "support" || !may_start_run) return undefined;
  return (await intakeSupport(road, record, raw)) ? "support" : undefined;
}

/** Only queues the mail: the next poll starts its run. A Message-ID that was taken in before is taken, and starts none. */
export async function intakeSupport(road: Road, record: MessageRecord, raw: HandOver["raw"]): Promise<boolean> {
  const channel = road.list.find(record.account);
  if (!channel || !openDesks(road).includes("support")) return false;
  if ((await channel.pipeline.ingest("email", raw)).status === "dead_letter") return false;
  await tellSupport(road, record);
  return true;
}

/** The mail is in the queue by now, so a failure here must not have it offered again. */
export async function tellSupport(road: Road, record: MessageRecord): Promise<void> {
  try {
    await (await road.support())?.noteInbound(record);
  } catch (error) {
    road.brand.server.report("noting a mail for support", error);
  }
}

function syncAccountOf({ mailboxes }: Road, channel: Channel): SyncAccount {
  const { connection_id, address, send_as, shadow_mode, connected_at } = channel.account;
  return {
    address,
    aliases: [...mailboxes.knownMailSendAs(connection_id), ...(send_as ? [send_as] : [])],
    shadow_mode,
    connected_at,
    folders: channel.folders?.folders ?? [INBOX],
    special: channel.folders?.special,
    sourceOf: (folder) => channel.sourceOf(folder),
  };
}

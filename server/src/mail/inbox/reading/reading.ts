import { ApiError } from "@plenvaro/api";
import { restoreRemoteImages, type MessageRecord } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import { requireMessage, type InboxContext } from "../context.ts";
import { withRemoteImages } from "./images.ts";

/** A person's mailboxes and single mails. */
export function createReading(context: InboxContext) {
  const { brand, store, mailboxes, work } = context;

  return {
    accounts() {
      const connected = mailboxes.accounts();
      // Addresses known only to the store are added, so stored mail stays reachable without a
      // connected mailbox. The Set lists an address found in both places once.
      const addresses = new Set([...connected.map(({ address }) => address), ...store.accounts()]);
      const accounts = [...addresses].map((address) => {
        // Only folders of kind "inbox" count as unread: 3 there and 5 in another folder give 3.
        const folders = store.folders(address);
        return {
          address,
          unread: folders.reduce((sum, { kind, unread }) => (kind === "inbox" ? sum + unread : sum), 0),
          folders,
          ...mailboxes.standingOf(address),
        };
      });
      return { accounts };
    },

    message: (id: string) => ({ message: shown(context, requireMessage(context, id)) }),

    async showImages(id: string, always: boolean) {
      const message = requireMessage(context, id);
      // Trust is saved before the checks below, so it holds even when this mail has no images or
      // requests are halted.
      if (always) store.trustSender(message.from.email);
      if (!message.html || !message.has_remote_images) return { message, images: { shown: 0, failed: 0 } };
      // The halt is checked only when images would really be fetched, so a mail without any still
      // opens.
      if (brand.halt.isHalted("outbound")) throw new ApiError("halted", "对外的请求已经停了，图片先不取");
      const { html, ...images } = await withRemoteImages(message.html, brand.disposal);
      // The flag stays true while an image has failed, so that the reader can try again.
      return { message: { ...message, html, has_remote_images: images.failed > 0 }, images };
    },

    attachment(id: string, attachment_id: string) {
      const attachment = requireMessage(context, id).attachments.find((one) => one.id === attachment_id);
      // An unknown attachment and one without a reference both end as undefined, and so does one
      // whose raw bytes are gone.
      const raw = attachment?.ref === undefined ? undefined : mailboxes.raw.get(attachment.ref);
      return attachment && raw && { name: attachment.name, mime: attachment.mime, bytes: Buffer.from(raw.payload) };
    },

    toTodo({ person_id, assignment_id }: Actor, id: string) {
      const { subject, from, snippet } = requireMessage(context, id);
      // A subject of nothing but spaces counts as empty, and the sender's address then makes the
      // title.
      const title = subject.trim() || `回 ${from.email}`;
      const note = `来自消息：${from.email}\n${snippet}`;
      return { todo: work.createTodo({ title, owner: person_id, note, horizon: "today", position_id: assignment_id }) };
    },
  };
}

/** A trusted sender's images load by themselves. The stored mail keeps them held back. */
export function shown({ store }: InboxContext, mail: MessageRecord): MessageRecord {
  // The sender has to match a trusted address exactly as written. The list is read last, so a mail
  // without held-back images does not need it.
  if (!mail.html || !mail.has_remote_images || !store.trustedSenders().includes(mail.from.email)) return mail;
  return { ...mail, html: restoreRemoteImages(mail.html), has_remote_images: false };
}

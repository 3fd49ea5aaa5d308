import { ApiError } from "@plenvaro/api";
import { mailOriginOf, type MailOrigin } from "@plenvaro/channels/email";
import { currentDestination, isOwnMessage, type MessageRecord, type MessageStore } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import type { Work } from "@plenvaro/work";
import { zoneOf } from "../../assembly/brand-zone.ts";
import type { Brand } from "../../assembly/brand.ts";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";
import type { InboxModel } from "./inbox-model.ts";
import type { Mailboxes } from "./mailboxes.ts";
import type { InboxSlots } from "./slots.ts";

/** What the parts of one brand's inbox work with. */
export interface InboxContext {
  brand: Brand;
  store: MessageStore;
  mailboxes: Mailboxes;
  model: InboxModel;
  work: Work;
  chart: OrgChart;
  slots: InboxSlots;
  /** The hand-offs that are under way, by position and Message-ID. */
  handOffs: Map<string, Promise<unknown>>;
}

export type Person = Pick<Actor, "person_id">;

export function requireMessage({ store }: InboxContext, id: string): MessageRecord {
  const mail = store.get(id);
  if (!mail) throw new ApiError("not_found", "没有这封信（可能已经清理了）");
  return mail;
}

export function ownAddresses({ mailboxes }: InboxContext): string[] {
  return mailboxes.accounts().map(({ address }) => address);
}

export function originOf(context: InboxContext, mail: MessageRecord): MailOrigin {
  return mailOriginOf(mail, context.mailboxes.ownAddresses());
}

/** The mail as it is stored now, once for each of our mailboxes that it came to. */
export function copiesOf({ store }: InboxContext, { id, message_id, from }: MessageRecord): MessageRecord[] {
  if (message_id === undefined) return [store.get(id) ?? []].flat();
  return store.withMessageId(message_id).filter((copy) => copy.from.email === from.email);
}

/** Nobody has taken or answered it, and it is the last word of its conversation. */
export function isOpen({ store }: InboxContext, mail: MessageRecord): boolean {
  if (mail.handled || mail.linked || mail.flags.answered || isOwnMessage(mail)) return false;
  return (
    ["unclaimed", "notice"].includes(currentDestination(mail)) && store.thread(mail.thread_id).at(-1)?.id === mail.id
  );
}

export function matterIdsOf(mails: readonly MessageRecord[]): string[] {
  return mails.flatMap(({ handled, linked }) => handled?.matter_id ?? linked?.id ?? []);
}

export function threadLink(thread_id: string): string {
  return `/messages?view=all&thread=${encodeURIComponent(thread_id)}`;
}

export function domainOf(address: string): string {
  return address.slice(address.lastIndexOf("@") + 1).toLowerCase();
}

/** In the brand's zone, such as "2026-03-01" and "09:30". */
export function localTime(brand: Brand, at = brand.clock.now()): { day: string; time: string } {
  const local = Temporal.Instant.from(at).toZonedDateTimeISO(zoneOf(brand));
  return { day: local.toPlainDate().toString(), time: local.toPlainTime().toString({ smallestUnit: "minute" }) };
}

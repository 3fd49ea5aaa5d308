/*
 * Each round goes through the brand's channels in turn. Where the road takes mail by polling, the
 * adapter hands every mail it offers to a callback that drops what no person wrote, stores the
 * rest as support records and queues them on the channel's pipeline. The queue is then pumped,
 * which also happens where mail comes in by another way. One sweep of dead letters ends the round,
 * and a customer's letter that was given up becomes a card for the owner. A single report object
 * is passed along and filled in on the way.
 */
import type { DeadLetter } from "@plenvaro/channels/delivery";
import {
  mailOriginOfRaw,
  mailRecordId,
  MailThreads,
  parseMail,
  recordOfMail,
  type HandlerOutcome,
  type RawEmail,
} from "@plenvaro/channels/email";
import type { MessageRecord } from "@plenvaro/channels/messages";
import { scrubEmailAddresses } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Channel } from "../channel.ts";
import type { Road } from "../channels.ts";
import { EMAIL_ACTOR, type MailContext } from "../mail-context.ts";
import { askOwner } from "../owner-card.ts";
import { tellSupport } from "./mail-sync.ts";

export interface PollReport {
  /**
   * Channels in the list, counted even where their mailbox isn't read in this round.
   */
  accounts: number;
  /**
   * The sum of what the adapters returned. A poll that threw adds nothing, whatever it handled
   * before.
   */
  messages: number;
  /** Queued mails that were handed to their runs. */
  retried: number;
  /** Each as an address, a colon and what went wrong. */
  failed: string[];
  /**
   * Dead letters that the sweep queued again. Those it gave up aren't in the report.
   */
  requeued: number;
}

export async function pollChannels(road: Road): Promise<PollReport> {
  const channels = road.list.refresh();
  const report: PollReport = { accounts: channels.length, messages: 0, retried: 0, failed: [], requeued: 0 };
  // One channel at a time: += reads the old count before its await, so channels run side by side
  // would overwrite each other's sums in the report.
  for (const channel of channels) {
    if (road.inbox_intake === "channel_poll") await readChannel(road, channel, report);
    // A run that starts under the halt only fails. The mail waits in the queue.
    if (!road.brand.halt.isHalted("model")) report.retried += await channel.pipeline.pump();
  }
  // The sweep goes through the first channel only, once a round. Without channels both lists are
  // empty, and nothing is escalated.
  const { requeued = [], gave_up = [] } = channels[0]?.pipeline.sweepDeadLetters() ?? {};
  for (const letter of gave_up.filter(({ customer }) => customer)) await escalateDeadLetter(road, letter);
  return { ...report, requeued: requeued.length };
}

/** The marker goes in last, so a seeding that was cut off runs again. */
export function seedSupportIntake(
  { brand, stores }: MailContext,
  marker: string,
  keys: () => readonly string[],
): { already: boolean; seeded: number } {
  // Returns before keys() is called, so a brand that was seeded already doesn't gather them again.
  if (stores.intake.has(marker)) return { already: true, seeded: 0 };
  const at = brand.clock.now();
  const taken = keys();
  // All keys and the marker go in with one transaction and one timestamp. For 3 keys it adds 4
  // entries, and the count given back stays 3, without the marker.
  stores.queue.transaction(() => [...taken, marker].forEach((key) => stores.intake.add(key, at)));
  brand.events.append({
    type: "inbound.support_intake_seeded",
    actor: EMAIL_ACTOR,
    correlation: { trace_id: `tr_intake_seed_${at}` },
    payload: { marker, seeded: taken.length },
  });
  return { already: false, seeded: taken.length };
}

async function readChannel(road: Road, { account, adapter, pipeline }: Channel, report: PollReport): Promise<void> {
  // Failures go into the shared report as text, so one broken mailbox doesn't keep the next from
  // being read.
  const noteFailure = (error: unknown): void => void report.failed.push(`${account.address}: ${messageOf(error)}`);
  const threads = new MailThreads({ ...road, outbox: road.outbox.store });
  const ingest = async (raw: RawEmail): Promise<HandlerOutcome> => {
    try {
      // Decided before anything is stored: mail that no person wrote leaves no record and never
      // reaches the pipeline.
      const origin = await mailOriginOfRaw(raw, road.ownAddresses(), road.brand.clock.now());
      if (origin !== "person") return { support: false };
      // Stored before it is queued. If the queueing throws, the mail can be offered again and
      // finds the same record.
      const record = await storePolledMail(road, threads, account.address, raw);
      if ((await pipeline.ingest("email", raw)).status === "dead_letter") return { support: false };
      await tellSupport(road, record);
      return { support: true };
    } catch (error) {
      noteFailure(error);
      // So that the cursor stays before it.
      throw error;
    }
  };
  try {
    report.messages += await adapter.poll(ingest);
  } catch (error) {
    noteFailure(error);
  }
}

/** The reply takes its mailbox, recipient and headers from the record, however much later it is approved. */
async function storePolledMail(
  road: Road,
  threads: MailThreads,
  account: string,
  raw: RawEmail,
): Promise<MessageRecord> {
  const { brand, messages } = road;
  const received_at = brand.clock.now();
  const mail = await parseMail(raw, received_at);
  // The id is made from the brand, the mailbox and the Message-ID, so a mail offered twice gets
  // its first record back, with the thread and the received_at it had then.
  const id = mailRecordId(brand.id, account, mail.message_id);
  const known = messages.get(id);
  if (known) return known;
  // Without a UID: the adapter moves the mail next, and nothing reads the desk's folder.
  const place = { folder: raw.mailbox, folder_kind: "inbox", thread_id: threads.place(mail, account) } as const;
  const placement = { id, workspace_id: brand.id, account, received_at, ...place };
  // The route is set after the spread, so it is support whatever recordOfMail gives.
  const record: MessageRecord = { ...recordOfMail(mail, raw, placement, { rawStore: road.raw }), route: "support" };
  messages.put(record);
  return record;
}

async function escalateDeadLetter({ brand }: MailContext, letter: DeadLetter): Promise<void> {
  const { id: dead_letter_id, event, reason, last_error, retry } = letter;
  const from = event.actor.display;
  try {
    // The key holds the dead letter's id, so one letter asked about twice carries the same key. A
    // letter that was never retried shows 0 rounds.
    await askOwner(brand, {
      kind: "system_alert",
      dedupe_key: `dead_letter:${dead_letter_id}`,
      title: `${from ?? "一位客户"}的来信没能交给 AI`,
      summary: "自动重试了几轮都没成功，这封信还没有人回。请到邮箱里看一眼，自己回一下。",
      subject: { object: { type: "dead_letter", id: dead_letter_id } },
      payload: { dead_letter_id, channel: event.channel, reason, rounds: retry?.rounds ?? 0, from, last_error },
    });
  } catch (error) {
    // The error ends here as an event, so the letters after this one still get their cards.
    // Addresses are scrubbed from the error text before it is logged.
    brand.events.append({
      type: "inbound.dead_letter",
      actor: EMAIL_ACTOR,
      correlation: { trace_id: `tr_dl_${dead_letter_id}` },
      payload: { reason: "escalate_failed", dead_letter_id, detail: scrubEmailAddresses(messageOf(error)) },
    });
  }
}

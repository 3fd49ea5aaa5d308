/*
 * Derives how a card's mail stands from its outbox rows, and condenses that for display. The
 * card's kind and payload give the outbox keys, the keys give the latest rows, and each row
 * becomes a status that also takes account of a hold on the sender. Where a card has several
 * mails, one status speaks for all of them. Nothing is stored here, so each call reads the outbox
 * afresh.
 */
import { sendStatusOfOutbox, type OutboxRow, type SendStatus } from "@plenvaro/channels/delivery";
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Road } from "../channels.ts";
import { channelOfCard } from "./deliver-card.ts";
import { senderHeldMessage } from "./sender-holds.ts";

export interface MailKeys {
  channel: "email" | "kol_outreach" | "b2b_reply" | "b2b_outreach";
  rows: OutboxRow[];
}

export interface MailProgress {
  approval_item_id: string;
  state: "waiting" | "running" | "done" | "failed";
  by: "system";
  reason?: string;
  finished_at?: string;
  send: SendStatus;
}

/** In the order in which a card of several mails shows them: what needs a person first. */
const PROGRESS = new Map<SendStatus["state"], MailProgress["state"]>([
  ["sent_unknown", "failed"],
  ["blocked", "failed"],
  ["failed_final", "failed"],
  ["failed_retryable", "waiting"],
  ["sending", "running"],
  ["queued", "waiting"],
  ["sent_confirmed", "done"],
  ["cancelled", "failed"],
]);

/** The outbox rows of a card that sends mail, the latest of each key. Nothing for any other card. */
export function mailKeysOf(
  card: Pick<ApprovalItem, "id" | "kind" | "payload">,
  outbox: Road["outbox"],
): MailKeys | undefined {
  const payload = membersOf(card.payload);
  // A key without a row yields an empty list, which flatMap drops, so rows can be shorter than
  // keys or empty.
  const latest = (...keys: string[]): OutboxRow[] => keys.flatMap((key) => outbox.latest(key) ?? []);
  if (card.kind === "outbound_draft") {
    return payload.channel === "email" ? { channel: "email", rows: latest(card.id) } : undefined;
  }
  const change_id = textOf(payload.change_id);
  if (card.kind !== "staged_change" || change_id === undefined) return undefined;
  if (payload.kind === "kol_outreach") return { channel: "kol_outreach", rows: latest(`kol-outreach:${change_id}`) };
  if (payload.kind === "b2b_reply") return { channel: "b2b_reply", rows: latest(`b2b_reply:${change_id}`) };
  if (payload.kind !== "b2b_outreach") return undefined;
  // One change can have several outreach mails, so their keys are found by prefix. The closing
  // colon matters: without it, change 1 would also match the keys of change 12.
  const keys = outbox.store.keysStartingWith(outbox.workspace_id, `b2b-outreach:${change_id}:`);
  return { channel: "b2b_outreach", rows: latest(...keys) };
}

/** Nothing for a card that sends no mail, or hasn't tried yet. */
export function mailSendStatusOf(road: Road, card: ApprovalItem): SendStatus | undefined {
  const keys = mailKeysOf(card, road.outbox);
  if (!keys) return undefined;
  const { channel, rows } = keys;
  const sender = card.state === "apply_failed" ? channelOfCard(road, card)?.account : undefined;
  const held = sender && road.holds.of(sender.connection_id);
  const hold = held && senderHeldMessage(held);
  // A hold can stop a mail before it has any row to derive a status from. Without this case the
  // card would look as if it had not been tried.
  if (hold && rows.length === 0) {
    return { channel, state: "blocked", route: "mail", attempts: 0, reason: hold, updated_at: card.updated_at };
  }
  const statuses = rows.map((row) => sendStatusOfOutbox(row, { channel, hold }));
  // The map's insertion order is the ranking: with one row sent_confirmed and another
  // failed_retryable, the latter is given. No rows give undefined.
  return [...PROGRESS.keys()].flatMap((state) => statuses.filter((status) => status.state === state))[0];
}

export function mailProgressOf(road: Road, card: ApprovalItem): MailProgress | undefined {
  const send = mailSendStatusOf(road, card);
  const state = send && PROGRESS.get(send.state);
  if (!send || !state) return undefined;
  // A failed_retryable send maps to waiting, so it gets neither reason nor finished_at at this
  // level; its details stay in send.
  return {
    approval_item_id: card.id,
    state,
    by: "system",
    ...(state === "failed" && { reason: send.reason ?? "没发出去" }),
    ...((state === "done" || state === "failed") && { finished_at: send.updated_at }),
    send,
  };
}

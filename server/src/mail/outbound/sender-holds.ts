/*
 * Stops a mailbox from sending after a mail has left from an address other than the one asked for,
 * and lifts the stop when a person says so. Imposing a hold stores it, marks the row, appends an
 * event and raises a card; the decision on that card comes back through followDecision, which
 * releases the hold. The hold is kept in the mailbox file, with a map in memory standing in when
 * the file can't be written. The outbox_id in the hold ties hold, card and events together.
 */
import type { OutboxRow } from "@plenvaro/channels/delivery";
import type { SenderMismatch } from "@plenvaro/channels/email";
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { OUTBOX_ACTOR, type MailContext } from "../mail-context.ts";
import type { SenderHold } from "../mailboxes/mailbox-file.ts";
import type { MailAccount } from "../mailboxes/mailboxes.ts";
import { askOwner, chosenOptionOf } from "../owner-card.ts";

const SENDER_MISMATCH = "sender_mismatch";

const OPTIONS = [
  { id: "release", label: "恢复发信" },
  { id: "keep", label: "先不发" },
];

export function senderHeldMessage({ expected, actual }: SenderMismatch): string {
  return `没发出去：这只邮箱暂停发信了。上一封信实际从 ${actual} 发出，不是 ${expected}，系统不会再自动发，免得再从错的地址发出去。请打开「发件地址不对」那张卡看一眼，点「恢复发信」后再在这件事里点一次「发送」。`;
}

export function senderMismatchDecisionOf(card: ApprovalItem): { connection_id: string; choice: string } | undefined {
  const connection_id = textOf(membersOf(card.payload).connection_id);
  const choice = chosenOptionOf(card);
  // An undecided card, one of another kind or one without a connection_id gives undefined, so
  // callers can pass in any card.
  return card.kind === SENDER_MISMATCH && connection_id && choice ? { connection_id, choice } : undefined;
}

/** A mailbox whose provider has sent from another address than the one asked for sends nothing until a person says so. */
export class SenderHolds {
  private readonly context: MailContext;
  /** Those that the file didn't take. */
  private readonly unsaved = new Map<string, SenderHold>();

  constructor(context: MailContext) {
    this.context = context;
  }

  of(connection_id: string): SenderHold | undefined {
    // Memory comes first, so a hold that could not be written still stops sending, though only as
    // long as this object lives.
    return this.unsaved.get(connection_id) ?? this.context.mailboxes.mailSendHold(connection_id);
  }

  /** The mail has left, so nothing in here may fail its send. Gives the row with its warning. */
  async impose({ connection_id, address }: MailAccount, sent: OutboxRow, mismatch: SenderMismatch): Promise<OutboxRow> {
    const { brand, outbox, mailboxes } = this.context;
    const { id: outbox_id, approval_item_id, thread_ref } = sent;
    const hold = { ...mismatch, outbox_id, at: brand.clock.now() };
    // Memory is set before the file is tried. If the write throws, the delete after it is skipped
    // and the hold stays in force from memory.
    this.unsaved.set(connection_id, hold);
    this.contained(() => {
      mailboxes.setMailSendHold(connection_id, hold);
      this.unsaved.delete(connection_id);
    });
    const row = this.contained(() => outbox.noteWarning(sent, "实际的发件地址和要求的不一样", hold.at)) ?? sent;
    const subject = { type: "outbox", id: outbox_id };
    this.contained(() =>
      brand.events.append({
        type: "outbound.attention",
        actor: OUTBOX_ACTOR,
        subject,
        correlation: { trace_id: `tr_obx_from_${outbox_id}` },
        payload: {
          outbox_id,
          state: row.status,
          reason: SENDER_MISMATCH,
          ...(approval_item_id && { approval_item_id }),
        },
      }),
    );
    // The payload carries connection_id and the hold's outbox_id because followDecision needs both
    // to find the hold and to check that it is the same one. The call is asynchronous, so it
    // catches its own rejection.
    await askOwner(brand, {
      kind: SENDER_MISMATCH,
      dedupe_key: `${SENDER_MISMATCH}:${connection_id}`,
      title: "发件地址不对",
      summary: `上一封信实际从 ${hold.actual} 发出，不是 ${hold.expected}。这只邮箱已经暂停发信，改好发件地址后再恢复。`,
      subject: { object: subject },
      payload: { ...hold, connection_id, address, thread_ref, approval_item_id },
      options: OPTIONS,
    }).catch((error: unknown) => brand.server.report("asking about a wrong sender", error));
    return row;
  }

  /** The mail that was refused meanwhile isn't sent by this. */
  release(connection_id: string, by: string): boolean {
    const hold = this.of(connection_id);
    if (!hold) return false;
    this.unsaved.delete(connection_id);
    this.contained(() => this.context.mailboxes.setMailSendHold(connection_id));
    const { outbox_id } = hold;
    this.context.brand.events.append({
      type: "outbound.manual_resolution",
      actor: { kind: "person", id: by },
      subject: { type: "outbox", id: outbox_id },
      correlation: { trace_id: `tr_obx_from_release_${outbox_id}` },
      payload: { outbox_id, resolution: "sender_hold_released", by },
    });
    return true;
  }

  /** A decision that is heard again lifts no later hold. */
  followDecision(card: ApprovalItem): void {
    const decided = senderMismatchDecisionOf(card);
    if (decided?.choice !== "release" || !card.decision) return;
    // Say a card about row A was released and the mailbox was later held over row B: hearing A's
    // decision again finds B here and stops. Without a hold the ids differ too, so nothing is
    // released twice.
    if (this.of(decided.connection_id)?.outbox_id !== membersOf(card.payload).outbox_id) return;
    this.release(decided.connection_id, card.decision.by);
  }

  /**
   * For synchronous steps only: a promise that rejects later would get past this try. Undefined
   * means that the step threw or gave nothing.
   */
  private contained<Result>(step: () => Result): Result | undefined {
    try {
      return step();
    } catch (error) {
      this.context.brand.server.report("storing a hold on a sender", error);
      return undefined;
    }
  }
}

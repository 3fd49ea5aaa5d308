/*
 * Keeps outgoing mail back for a short window in which its sender can undo it, then releases it.
 * Holds live in the store and timers only in memory, so a new instance arms them again from the
 * store. A timer or releaseDue starts a release, which runs once at a time for each hold. From
 * there a written mail goes to the outbox, and a card goes back to the gate in runs. A hold moves
 * from queued to sending, then is deleted when done or kept as failed.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import { sendStatusOfOutbox } from "@plenvaro/channels/delivery";
import type { ComposeInput, HeldSend } from "@plenvaro/channels/messages";
import type { HeldSend as GateRow, HoldAnswer, HoldInput } from "../../../runs/direct-ask/ports.ts";
import { runs } from "../../../runs/feature.ts";
import { wasApproved } from "../cards.ts";
import { ownAddresses, type InboxContext, type Person } from "../context.ts";
import { tell } from "../rules/notices.ts";
import { withDraft } from "./drafts.ts";
import { outgoingFiles } from "./outgoing-files.ts";

export const UNDO_WINDOW_MS = 30_000;

const HALTED = "急停开着，对外发送都停了；松开急停后再发。";
const NOT_SENT = "发送失败，这封没发出去。";
/** A timer runs by real time, and the window by the server's clock. */
const SHORTEST_WAIT_MS = 250;

/**
 * Mail in its undo window. A written mail leaves through the outbox under its hold's id, and the hold follows that row:
 * it stays "sending", and can't be taken back for editing, for as long as the mail may have left.
 */
export class HeldSends {
  private readonly context: InboxContext;
  private readonly timers = new Map<string, NodeJS.Timeout>();
  /**
   * Releases that are running now, by hold id. Undo looks here, and stop waits for them.
   */
  private readonly releasing = new Map<string, Promise<void>>();
  private isStopped = false;

  constructor(context: InboxContext) {
    this.context = context;
    // Takes in holds that were already sending, so their outbox rows are looked at again. One
    // whose window is over fires after the shortest wait.
    for (const held of context.store.heldSends()) if (held.state !== "failed") this.arm(held);
  }

  list({ person_id }: Person) {
    return {
      held: this.context.store.heldSends().flatMap((held) => (held.person_id === person_id ? this.viewOf(held) : [])),
    };
  }

  send({ person_id }: Person, written: ComposeInput) {
    const { brand } = this.context;
    outgoingFiles(written);
    if (brand.halt.isHalted("outbound")) throw new ApiError("halted", HALTED);
    const input = withDraft(this.context, written);
    if (!input.to?.length) throw new ApiError("invalid_input", "没有收件人");
    // Failed holds don't count, so a draft whose sending failed can be sent again.
    if (input.draft_id !== undefined && this.isUnderWay(input.draft_id))
      throw new ApiError("conflict", "这份草稿已经在发了，不用再点一次。");
    return this.hold({ person_id, input, account: this.accountOf(input) });
  }

  /** Nothing in a brand without a mailbox, whose drafts leave by other ways. */
  holdCard({ person_id, to, subject, ...card }: HoldInput): HoldAnswer | undefined {
    if (ownAddresses(this.context).length === 0) return undefined;
    if (this.context.brand.halt.isHalted("outbound")) return { blocked: HALTED };
    return this.hold({ person_id, card, input: { to: to.map((email) => ({ email })), subject } });
  }

  async undo(id: string): Promise<{ input: ComposeInput; card?: true }> {
    const { store, brand } = this.context;
    const held = store.getHeldSend(id);
    // A failed hold passes this check unless its release is still running, so its mail can be
    // taken back for editing.
    if (!held || this.mayHaveLeft(held)) throw new ApiError("conflict", "这封已经发出去了，撤不回来了。");
    // Before any wait, so that nothing releases it meanwhile.
    store.deleteHeldSend(id);
    clearTimeout(this.timers.get(id));
    this.timers.delete(id);
    if (!held.card) return { input: held.input };
    // The gate is told only after the hold is gone. The await comes too late for a timer to
    // release it in between.
    await (await brand.use(runs)).directAsk.held.undo(gateRowOf(held));
    return { input: held.input, card: true };
  }

  mayHaveLeft(held: HeldSend): boolean {
    return held.state === "sending" || this.releasing.has(held.id) || (held.state === "queued" && this.hasBegun(held));
  }

  /** It stays for its sender, who is told, and is never released. */
  fail(held: HeldSend, error: string): void {
    this.context.store.putHeldSend({ ...held, state: "failed", error });
    this.tellSender(held, error);
  }

  /** Releases what is due, and brings every hold that is under way in step with its outbox row. */
  async releaseDue(): Promise<void> {
    // One after another. A queued hold whose window is still open comes back untouched.
    for (const { id } of this.context.store.heldSends()) await this.release(id);
  }

  async stop(): Promise<void> {
    // Set before the timers are cleared, so that from here on none is armed and no release begins.
    // Those already running are waited for.
    this.isStopped = true;
    for (const timer of this.timers.values()) clearTimeout(timer);
    await Promise.all(this.releasing.values());
  }

  private isUnderWay(draft_id: string): boolean {
    return this.context.store.heldSends().some(({ state, input }) => state !== "failed" && input.draft_id === draft_id);
  }

  /** Its outbox row or its approved card decides from here on. A person can approve a held card inside the window. */
  private hasBegun({ id, card: held }: HeldSend): boolean {
    const { brand, mailboxes } = this.context;
    // A written mail has its row under the hold's id, a card's mail under the card's id.
    if (!held) return mailboxes.outboxRowFor(id) !== undefined;
    const card = brand.cards.get(held.approval_item_id);
    if (!card) return false;
    return wasApproved(card) || card.state === "applying" || mailboxes.outboxRowFor(card.id) !== undefined;
  }

  private hold(what: Pick<HeldSend, "person_id" | "input" | "account" | "card">) {
    const { brand, store } = this.context;
    const created_at = brand.clock.now();
    // A mail written at 10:00:00 is released from 10:00:30 on, by the brand's clock.
    const release_at = new Date(Date.parse(created_at) + UNDO_WINDOW_MS).toISOString();
    const window = { created_at, release_at, window_ms: UNDO_WINDOW_MS };
    const held: HeldSend = { ...what, ...window, id: `hs_${randomUUID()}`, workspace_id: brand.id, state: "queued" };
    // Stored before the timer is armed, because the release reads the hold from the store and does
    // nothing without it.
    store.putHeldSend(held);
    this.arm(held);
    return { queued: this.viewOf(held) };
  }

  private arm(held: HeldSend): void {
    const fire = (): void => {
      this.timers.delete(held.id);
      // The server's clock may still be short of the window when the timer fires. With 4000 ms
      // left it waits another 4000, with 100 ms left the shortest wait of 250.
      if (this.remainingMs(held) > 0) return this.arm(held);
      void this.release(held.id);
    };
    // A waiting timer is unref'd, so it doesn't keep the process alive by itself.
    if (!this.isStopped)
      this.timers.set(held.id, setTimeout(fire, Math.max(SHORTEST_WAIT_MS, this.remainingMs(held))).unref());
  }

  private release(id: string): Promise<void> {
    const { brand } = this.context;
    if (this.isStopped) return Promise.resolve();
    // A timer and releaseDue that meet on one hold share one promise, so the mail isn't sent
    // twice. Errors are reported inside it, since the timer awaits nothing. The entry goes away at
    // the end, which lets a later round go on with the hold.
    return this.releasing.getOrInsertComputed(id, () =>
      this.advance(id)
        .catch((error: unknown) => brand.server.report("held_send_mark_failed", error))
        .finally(() => this.releasing.delete(id)),
    );
  }

  private async advance(id: string): Promise<void> {
    const { store, brand, mailboxes } = this.context;
    const held = store.getHeldSend(id);
    // A hold that is sending passes whatever the time, which is how later rounds follow its outbox
    // row.
    if (!held || held.state === "failed" || (held.state === "queued" && this.remainingMs(held) > 0)) return;
    // A halt that came during the window fails the hold only while nothing has begun; otherwise
    // the row or the card has to be followed to its end.
    if (brand.halt.isHalted("outbound") && !this.hasBegun(held)) return this.fail(held, HALTED);
    // Written before anything can send, so from here on undo is refused.
    store.putHeldSend({ ...held, state: "sending" });
    try {
      await (held.card ? this.applyCard(held) : this.sendWritten(held));
    } catch (error) {
      brand.server.report("held_send_failed", error);
      // With a row the mail may have left, and the row decides.
      if (!mailboxes.outboxRowFor(id)) this.fail(held, error instanceof Error ? error.message : NOT_SENT);
    }
  }

  private async applyCard(held: HeldSend): Promise<void> {
    const { store, brand } = this.context;
    const released = await (await brand.use(runs)).directAsk.held.release(gateRowOf(held));
    // From its approval on, the card tells what became of the mail.
    const isOnCard = brand.cards.get(held.card?.approval_item_id ?? "")?.decision !== undefined;
    // The hold also goes when the release failed but the card has a decision. Without one, the
    // failure stays on the hold for its sender.
    if (released.ok || isOnCard) store.deleteHeldSend(held.id);
    else this.fail(held, released.error);
  }

  private async sendWritten(held: HeldSend): Promise<void> {
    const { store, brand, mailboxes } = this.context;
    const { id, input, account } = held;
    let row = mailboxes.outboxRowFor(id);
    // A retry without a time counts as due at once. One set for 12:00:05 is left alone at
    // 12:00:00, and the hold stays sending until a later round.
    const isRetryDue = row?.status === "failed_retryable" && (row.next_at_ms ?? 0) <= Date.parse(brand.clock.now());
    // Checks the halt again, as a hold that has begun gets this far under it. Its row is then only
    // read, not sent.
    if ((!row || row.status === "prepared" || isRetryDue) && !brand.halt.isHalted("outbound")) {
      await mailboxes.sendWritten(id, { ...input, account }, outgoingFiles(input));
      // The row has to be read again, because the status from before the sending would decide the
      // steps below.
      row = mailboxes.outboxRowFor(id);
    }
    if (row?.status === "failed_terminal")
      return this.fail(held, sendStatusOfOutbox(row, { channel: "email" }).reason ?? NOT_SENT);
    // Any other status leaves the hold as sending, for the next releaseDue to look at.
    if (row?.status !== "accepted_by_provider" && row?.status !== "confirmed") return;
    // Together, so that a mail that has left can't leave its draft behind to be sent once more.
    store.transaction(() => {
      store.deleteHeldSend(id);
      if (input.draft_id !== undefined) store.deleteDraft(input.draft_id);
    });
    if (row.warning) this.tellSender(held, row.warning);
  }

  private tellSender({ id, person_id, input }: HeldSend, what: string): void {
    const text = `你的信「${input.subject ?? ""}」：${what}`;
    // One key for each hold, shared by its failure and its warning.
    tell(this.context, "held_send", {
      person_id,
      category: "alert",
      text,
      href: "/messages?panel=outbox",
      key: `held_send:${id}`,
    });
  }

  /** An answer leaves from the mailbox that was written to. */
  private accountOf({ account, thread_id }: ComposeInput): string {
    const connected = ownAddresses(this.context);
    const ofThread = thread_id === undefined ? undefined : this.context.store.thread(thread_id).at(-1)?.account;
    // The account in the input goes first, then the mailbox of the thread's last mail, then the
    // first connected one. If the chosen one isn't connected the mail is refused, not sent from
    // another mailbox.
    const address = account?.toLowerCase() || ofThread || connected[0];
    if (!address || !connected.includes(address)) throw new ApiError("invalid_input", "发件的邮箱没有连上");
    return address;
  }

  private remainingMs({ release_at }: HeldSend): number {
    // Never below 0, so every check for a closed window can compare with 0.
    return Math.max(0, Date.parse(release_at) - Date.parse(this.context.brand.clock.now()));
  }

  private viewOf(held: HeldSend) {
    const { id, state, error, release_at, window_ms, input, card } = held;
    const row = this.context.mailboxes.outboxRowFor(id);
    // Without a row this is undefined, and the spread below adds no outbox fields.
    const outbox = row && { outbox_id: row.id, send: sendStatusOfOutbox(row, { channel: "email" }) };
    const face = { to: input.to, subject: input.subject, approval_item_id: card?.approval_item_id };
    return { id, state, error, release_at, window_ms, remaining_ms: this.remainingMs(held), ...face, ...outbox };
  }
}

/**
 * The gate's input has just recipients and a subject, both always set, so missing ones become an
 * empty list and an empty string.
 */
function gateRowOf(held: HeldSend): GateRow {
  return { ...held, input: { to: held.input.to ?? [], subject: held.input.subject ?? "" } };
}

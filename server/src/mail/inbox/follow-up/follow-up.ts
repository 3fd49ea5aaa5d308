/*
 * Tracks for each thread whether the brand still waits for an answer, and raises a reminder card
 * when the wait is due. A row goes from waiting to carded when raise gets a card, settle then
 * sends it back to waiting or stops it by what became of the card, and an answer removes it. Own
 * mail, incoming mail, people's actions and the sweep all change the same rows, so raise and
 * rewrite look at the row again after awaiting a reminder.
 */
import { ApiError } from "@plenvaro/api";
import { addBusinessDays, followUpDue, messageTime, type MessageRecord } from "@plenvaro/channels/messages";
import { isOpenApproval, type ApprovalItem, type ExecutionResult, type JsonObject } from "@plenvaro/contracts";
import { isFollowUpNudgePayload, NOREPLY } from "@plenvaro/contracts/mail";
import { zoneOf } from "../../../assembly/brand-zone.ts";
import { deliverCard } from "../compose/card-delivery.ts";
import { originOf, ownAddresses, type InboxContext } from "../context.ts";
import { FOLLOW_UP_FILE } from "../files.ts";
import { raiseNudgeCard, rewrittenNudge } from "./nudge-card.ts";
import { promisedReplyAt } from "./promised-date.ts";
import { BUSINESS_DAYS, FOLLOW_UP_FILE_FORM, followUpRows, MAX_NUDGES, type FollowUpRow } from "./rows.ts";

export type FollowUpAction = "stop" | "wait" | "resume" | "nudge";
export type FollowUpView = Omit<FollowUpRow, "thread_id" | "account" | "anchor_id"> & { max_nudges: number };

/**
 * Matches a question mark of either width or a polite request in Chinese or English: "Please
 * confirm the size" asks for something, "Thanks, noted" doesn't.
 */
const ASKS = /[?？]|请.{0,12}(?:确认|回复|告知|提供)|\b(?:let (?:me|us) know|please (?:confirm|send|reply|advise))\b/i;
/**
 * Ends of a card that are neither a yes nor a no. They pause the follow-up, where a rejection
 * stops it.
 */
const UNANSWERED: ReadonlySet<string> = new Set(["deferred", "expired", "withdrawn", "superseded", "blocked"]);

/** Chases the conversations in which the brand waits for an answer. The cards' executor sends an approved reminder. */
export function createMessageFollowUp(context: InboxContext) {
  const { brand, store, mailboxes } = context;
  const rows = followUpRows(brand.openJsonFile(FOLLOW_UP_FILE, FOLLOW_UP_FILE_FORM));
  const rowOfCard = (card_id: string) => rows.all().find((row) => row.card_id === card_id);
  const emit = (type: string, thread_id: string, payload: JsonObject): void =>
    void brand.events.append({
      type: `message.${type}`,
      actor: { kind: "system", id: "follow_up" },
      subject: { type: "thread", id: thread_id },
      payload: { thread_id, ...payload },
    });

  function save(row: Omit<FollowUpRow, "due_at" | "updated_at">): FollowUpRow {
    // The due time is worked out again at every save, so a change to the anchor, wait_until or
    // nudged_at has to go through here to take effect.
    const { due_at } = followUpDue({ ...row, tz: zoneOf(brand), business_days: BUSINESS_DAYS });
    const saved = { ...row, due_at, updated_at: brand.clock.now() };
    rows.put(saved);
    return saved;
  }

  /** The row has let go of the card by now, so one that can't be withdrawn any more is still not sent. */
  async function withdrawCard({ card_id }: Pick<FollowUpRow, "card_id">, reason: string): Promise<boolean> {
    // Gives true only if the card was really withdrawn. Having no card and failing to expire it
    // both give false, so callers needn't catch anything.
    return card_id !== undefined && Boolean(await brand.cards.expireNow(card_id, reason).catch(() => undefined));
  }

  // Keeps the anchor and the count of nudges, so going back to waiting doesn't grant more
  // reminders.
  const waiting = (row: FollowUpRow) => ({
    ...row,
    state: "waiting" as const,
    stopped_reason: undefined,
    card_id: undefined,
  });

  async function pause(row: FollowUpRow): Promise<void> {
    // Counts the new wait from now, not from the anchor. The save comes first so that the row no
    // longer names the card while it is being withdrawn, and a settle for that card finds nothing
    // to do.
    save({ ...waiting(row), wait_until: addBusinessDays(brand.clock.now(), BUSINESS_DAYS, zoneOf(brand)) });
    await withdrawCard(row, "follow_up_paused");
  }

  function stop(row: FollowUpRow, how: JsonObject): void {
    save({ ...row, state: "stopped", stopped_reason: "user", card_id: undefined });
    emit("follow_up_stopped", row.thread_id, { reason: "user", ...how });
  }

  // Traces a sent mail through its outbox row to the card that it came from. Since waitOf leaves
  // reminders out, sending one neither moves the anchor nor sets the count of nudges back to 0.
  function isReminder({ message_id }: MessageRecord): boolean {
    const card_id = message_id && mailboxes.outboxRowOf(message_id)?.approval_item_id;
    return Boolean(card_id && isFollowUpNudgePayload(brand.cards.get(card_id)?.payload));
  }

  /** The wait that a conversation is in, if the last word in it is ours and went to somebody who can answer. */
  function waitOf(thread_id: string) {
    const turns = store
      .thread(thread_id)
      .filter((mail) => !["drafts", "spam"].includes(mail.folder_kind) && !isReminder(mail));
    const theirs = turns.findLast((mail) => originOf(context, mail) === "person");
    const ours = turns.findLast((mail) => originOf(context, mail) === "own");
    const to = ours?.to[0]?.email.toLowerCase();
    // Only the first recipient is looked at. There is no wait for a no-reply address or for one of
    // our own mailboxes.
    if (!ours || !to || NOREPLY.test(to) || ownAddresses(context).includes(to)) return undefined;
    if (theirs && turns.indexOf(theirs) > turns.indexOf(ours)) return undefined;
    const isoOf = (mail: MessageRecord): string => new Date(messageTime(mail)).toISOString();
    const promised_reply_at = theirs && promisedReplyAt(theirs.text, isoOf(theirs), zoneOf(brand));
    const row = { thread_id, account: ours.account, anchor_id: ours.id, anchor_at: isoOf(ours), promised_reply_at };
    // An answer of ours that asks nothing back is the end of a conversation.
    const expectsAnswer = !theirs || promised_reply_at !== undefined || ASKS.test(ours.text);
    return { row: { ...row, nudges: 0, state: "waiting" as const }, expectsAnswer };
  }

  async function raise(row: FollowUpRow): Promise<boolean> {
    const ours = store.get(row.anchor_id);
    if (!ours) {
      // Without the mail that it hangs on, a row can't be chased any more.
      rows.remove(row.thread_id);
      return false;
    }
    const card_id = await raiseNudgeCard(context, row, ours);
    const current = rows.get(row.thread_id);
    // The row already carries this card, so it isn't counted as a new one.
    if (current?.card_id === card_id && card_id) return false;
    // Compares identity, because each save puts a new object: any save made during the await shows
    // here, even one that left the fields alike.
    if (current === row) {
      // When no card could be made, the row pauses for some business days, so the next sweep
      // doesn't try again at once.
      if (card_id) save({ ...row, state: "carded", card_id });
      else await pause(row);
      return card_id !== undefined;
    }
    // They answered, or a person stopped it, while the card was made.
    await withdrawCard({ card_id }, "follow_up_stopped");
    return false;
  }

  /** Brings a row in step with its card. It may be asked again. */
  async function settle(card_id: string): Promise<void> {
    const row = rowOfCard(card_id);
    if (!row) return;
    // A card that no longer exists counts as withdrawn, so its row pauses instead of staying
    // carded for good.
    const state = brand.cards.get(card_id)?.state ?? "withdrawn";
    // Saving drops the card from the row, so a second call for the same card finds no row and the
    // nudge is counted once.
    if (state === "applied") save({ ...waiting(row), nudges: row.nudges + 1, nudged_at: brand.clock.now() });
    else if (state === "rejected") stop(row, { card_id });
    else if (UNANSWERED.has(state)) await pause(row);
  }

  function of(thread_id: string): FollowUpView | undefined {
    const row = rows.get(thread_id);
    if (!row) return undefined;
    const { thread_id: _thread, account: _account, anchor_id: _anchor, ...view } = row;
    return { ...view, max_nudges: MAX_NUDGES };
  }

  return {
    of,
    settle,

    rows: () =>
      rows
        .all()
        .filter(({ state }) => state !== "stopped")
        .sort((a, b) => Date.parse(a.due_at) - Date.parse(b.due_at))
        .flatMap(({ thread_id, account, anchor_id }) => {
          // Rows whose anchor mail is gone are left out of the list.
          const subject = store.get(anchor_id)?.subject;
          return subject === undefined
            ? []
            : { thread_id, subject, account, last_message_id: anchor_id, follow_up: of(thread_id) };
        }),

    async noteOwn({ thread_id }: MessageRecord): Promise<void> {
      const [old, wait] = [rows.get(thread_id), waitOf(thread_id)];
      // Nothing changes if nobody is awaited, if this last word is tracked already, or if the row
      // is stopped. A new row needs a mail that expects an answer, but an existing one moves on to
      // any newer mail, with its nudges back at 0.
      if (!wait || old?.anchor_id === wait.row.anchor_id || old?.state === "stopped" || !(old || wait.expectsAnswer))
        return;
      save(wait.row);
      if (old) await withdrawCard(old, "follow_up_written_again");
    },

    /** For the mail of a person: a bounce or an out-of-office reply is no answer. */
    async noteInbound(mail: MessageRecord): Promise<void> {
      // Mail from before the last nudge, or before the anchor if there was none, is no answer.
      // After a nudge at 10:00:00.700, mail dated 10:00:00 counts and 09:59:59 doesn't.
      const row = rows.get(mail.thread_id);
      if (!row || mail.from.email.toLowerCase() === row.account.toLowerCase()) return;
      // Mail dates have whole seconds.
      if (messageTime(mail) < Math.floor(Date.parse(row.nudged_at ?? row.anchor_at) / 1000) * 1000) return;
      // Removed before the card is withdrawn, so that deliver already refuses the card in the
      // meantime.
      rows.remove(row.thread_id);
      const card_withdrawn = await withdrawCard(row, "follow_up_replied");
      emit("follow_up_closed", row.thread_id, { reason: "replied", card_withdrawn });
    },

    async act(thread_id: string, action: FollowUpAction): Promise<FollowUpView | undefined> {
      // A person may act on a thread without a row: one is made from its current wait, even if our
      // last mail asked nothing.
      const wait = rows.get(thread_id) ? undefined : waitOf(thread_id);
      const row = wait ? save(wait.row) : rows.get(thread_id);
      if (!row) return undefined;
      if (action === "stop") {
        stop(row, { by_person: true });
        // This is still the row from before the stop, so it has the card_id that the saved one has
        // dropped.
        await withdrawCard(row, "follow_up_stopped");
      }
      if (action === "wait") await pause(row);
      if (action === "resume" && row.state === "stopped") save(waiting(row));
      // Doesn't wait for the due time, and also revives a stopped row. Raise gets the row just
      // saved, as it compares against that very object.
      if (action === "nudge" && !row.card_id && row.nudges < MAX_NUDGES) await raise(save(waiting(row)));
      return of(thread_id);
    },

    /** Raises the cards that are due, and gives their number. */
    async sweep(): Promise<number> {
      let carded = 0;
      for (const { thread_id, card_id } of rows.all()) {
        if (card_id) await settle(card_id);
        // Read again, since settle may have saved a new row or stopped it.
        const row = rows.get(thread_id);
        if (row?.state !== "waiting" || Date.parse(row.due_at) > Date.parse(brand.clock.now())) continue;
        // The last reminder gets its full wait too. Only when that is over does the row stop,
        // without another card.
        if (row.nudges >= MAX_NUDGES) save({ ...row, state: "stopped", stopped_reason: "max_nudges" });
        else if (await raise(row)) carded++;
      }
      return carded;
    },

    /** The rewritten reminder is the next version of its card. */
    async rewrite(card_id: string, feedback: string, by: string): Promise<string> {
      const open = (): { row: FollowUpRow; ours: MessageRecord } => {
        const [row, card] = [rowOfCard(card_id), brand.cards.require(card_id)];
        const ours = row && store.get(row.anchor_id);
        if (!row || !ours || !isOpenApproval(card)) throw new ApiError("conflict", "这张跟进卡已经处理过了。");
        if (!card.routing.recipients.some(({ person }) => person === by))
          throw new ApiError("forbidden", "这张卡不是等你批的。");
        return { row, ours };
      };
      const text = await rewrittenNudge(context, open().row, card_id, feedback);
      // Checked a second time, because the card may have been decided or the row closed while the
      // text was being written.
      const { row, ours } = open();
      const revised = await raiseNudgeCard(context, row, ours, text);
      if (!revised) throw new ApiError("conflict", "重写的稿子里有不能外发的内容，没有用。");
      return revised;
    },

    // The row is looked up at the time of sending, so a card that its row has let go of is refused
    // even after approval.
    deliver: (card: ApprovalItem): Promise<ExecutionResult> =>
      deliverCard(context, card, rowOfCard(card.id) ? undefined : "没发出去：对方已经回了，或者这条跟进已经停了。"),
  };
}

export type FollowUp = ReturnType<typeof createMessageFollowUp>;

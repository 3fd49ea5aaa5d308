/*
 * Turns stored threads into inbox rows, opens a single conversation, and lists what the model
 * handed on by guess. The thread list and the single conversation both pass through enriched,
 * which looks at a thread's claim to choose between a suggestion, card counts with a link, or a
 * note. The list of guesses reads the store by itself and shares only the card lookup. Everything
 * works on the context captured when createThreads is called.
 */
import { ApiError, type MailRow } from "@plenvaro/api";
import {
  isDeskRoute,
  isOwnMessage,
  suggestFor,
  threadOf,
  type MessageQuery,
  type MessageRecord,
  type MessageThread,
  type Suggestion,
} from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { timeOf } from "@plenvaro/contracts/lenient";
import { cardsAbout, waitingCards } from "../cards.ts";
import { matterIdsOf, type InboxContext } from "../context.ts";
import type { FollowUp, FollowUpView } from "../follow-up/follow-up.ts";
import { positionOptions } from "../handing/positions.ts";
import { shown } from "./reading.ts";

export interface ThreadRow extends MessageThread {
  suggest?: Suggestion;
  open_card_count?: number;
  card_link?: string;
  handoff_note?: string | undefined;
  follow_up?: FollowUpView | undefined;
}

const GUESSES_MS = 7 * DAY_MS;
/**
 * This caps the handed threads that are read, before guesses and age are filtered, so the list
 * usually ends up shorter.
 */
const MOST_GUESSES = 2000;

export function createThreads(context: InboxContext, followUp: FollowUp) {
  const { brand, store, work, slots } = context;
  // Cards are matched by the thread and also by the matters its mails belong to.
  const cardsOf = (cards: ApprovalItem[], thread_id: string, mails: MessageRecord[]) =>
    cardsAbout(cards, thread_id, matterIdsOf(mails));

  async function enriched(threads: readonly MessageThread[]): Promise<ThreadRow[]> {
    // Positions and waiting cards are fetched once for the whole batch, and only when some thread
    // has the claim that needs them.
    const has = (claim: string): boolean => threads.some((thread) => thread.claim === claim);
    const positions = has("unclaimed") ? positionOptions(context) : [];
    const waiting = has("handed") ? waitingCards(brand) : [];
    const rows = threads.map(async (thread): Promise<ThreadRow> => {
      const { thread_id, claim, kind, claim_message_id } = thread;
      const row = { ...thread, follow_up: followUp.of(thread_id) };
      if (claim === "unclaimed" && kind && claim_message_id) {
        // A mail that is gone or has no triage counts as needing a reply.
        const { needs_reply = true, suggested_position, suggested_route } = store.get(claim_message_id)?.triage ?? {};
        return { ...row, suggest: suggestFor({ kind, needs_reply, suggested_position, suggested_route }, positions) };
      }
      if (claim !== "handed") return row;
      const mails = store.thread(thread_id);
      const cards = cardsOf(waiting, thread_id, mails);
      // The count covers all matching cards, but the link leads to the first one only.
      if (cards[0]) return { ...row, open_card_count: cards.length, card_link: `/approvals/${cards[0].id}` };
      // Zero is set explicitly, which tells a handed thread without cards from a thread that isn't
      // handed, where the field stays absent. The note is worked out only in this case.
      return { ...row, open_card_count: 0, handoff_note: await handoffNoteOf(mails) };
    });
    return Promise.all(rows);
  }

  // Looks at the last mail in the thread that isn't our own and went to a desk route. There is no
  // note without such a mail, or when its triage says that no reply is needed.
  async function handoffNoteOf(mails: readonly MessageRecord[]): Promise<string | undefined> {
    const mail = mails.findLast((one) => !isOwnMessage(one) && isDeskRoute(one.route));
    if (!mail || !isDeskRoute(mail.route) || mail.triage?.needs_reply === false) return undefined;
    // A route without a note function skips the whole chain, including the catch. A rejected note
    // is reported here, since it would otherwise reject the Promise.all in enriched and lose every
    // row.
    const note = await slots.handoffNotes[mail.route]?.(brand, mail).catch((error: unknown) =>
      brand.server.report("handoff_note_failed", error),
    );
    if (note) return note;
    // The general hint appears only when no mail in the thread is linked.
    return mails.some(({ linked }) => linked)
      ? undefined
      : "交给了岗位，但还没有卡等你批，也没挂上事项——点开这封看一眼。";
  }

  function agentState(matter_id: string | undefined): "working" | "replied" | "waiting_for_you" {
    // A missing matter, an unknown one and any status besides "closed" and "waiting" all read as
    // "working".
    const status = matter_id === undefined ? undefined : work.getMatter(matter_id)?.status;
    return status === "closed" ? "replied" : status === "waiting" ? "waiting_for_you" : "working";
  }

  return {
    threads: async (query: MessageQuery) => ({ threads: await enriched(store.threads(query)) }),

    async thread(thread_id: string) {
      const mails = store.thread(thread_id);
      // The array holds one thread or none, so a single conversation gets the same enrichment as a
      // list, and an unknown id leaves thread undefined for the check below.
      const [thread] = await enriched([threadOf(mails) ?? []].flat());
      if (!thread) throw new ApiError("not_found", "没有这条会话（可能已经清理了）");
      const matter_id = matterIdsOf(mails).at(-1);
      // For any other claim this is false, and spreading false adds no fields.
      const agent = thread.claim === "handed" && { matter_id, agent_state: agentState(matter_id) };
      return { thread, messages: mails.map((mail) => shown(context, mail)), ...agent };
    },

    /** What the model handed on in the last week, for a person to look over. */
    guessed() {
      const since = timeOf(brand.clock.now()) - GUESSES_MS;
      const waiting = waitingCards(brand);
      const rows = store
        .threads({ claim: "handed", limit: MOST_GUESSES })
        .flatMap(({ thread_id, ai_hand, last_at }) => {
          // The age test uses the thread's last activity, while the row shows the date of the
          // handed mail. A mail from ten days ago is therefore listed if its thread was active
          // yesterday.
          const mails = ai_hand?.guessed && timeOf(last_at) >= since ? store.thread(thread_id) : [];
          const mail = mails.find(({ id }) => id === ai_hand?.message_id);
          if (!mail || !ai_hand) return [];
          const { message_id, position_id, confidence } = ai_hand;
          const { subject, from, date: at } = mail;
          // A count of 0 becomes undefined here, unlike in enriched.
          const open_card_count = cardsOf(waiting, thread_id, mails).length || undefined;
          return {
            message_id,
            thread_id,
            subject,
            from,
            position_id,
            confidence,
            at,
            open_card_count,
            matter_id: matterIdsOf([mail])[0],
          };
        });
      return { rows: rows.sort((a, b) => timeOf(b.at) - timeOf(a.at)) };
    },
  };
}

/** A conversation as an entry of the inbox that also lists cards. */
export function mailRow(thread: ThreadRow): MailRow | undefined {
  // The first participant stands as the sender, so a thread without participants gives no row.
  const [first] = thread.participants;
  if (!first) return undefined;
  const { thread_id, subject, summary, kind, kind_confidence, priority, last_at, suggest, source, dm_meta } = thread;
  return {
    thread_id,
    message_id: thread.claim_message_id ?? thread.last_message_id,
    subject,
    from: { email: first.email, name: first.name },
    summary,
    kind,
    kind_confidence,
    priority,
    last_at,
    suggest,
    account: thread.accounts[0],
    triage_failed: thread.triage_failed,
    injection_suspected: thread.injection_suspected,
    source,
    dm_meta: dm_meta && { ...dm_meta },
  };
}

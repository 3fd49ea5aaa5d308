import { isMachineMail, isOwnMessage, type MessageRecord, messageTime, oldestFirst } from "@plenvaro/channels/messages";
import { addWorkingMinutes, targetsFor } from "@plenvaro/support-core/sla";
import { isAmazonNotice, type MessageClassification } from "@plenvaro/support-core/mail";
import type { Brand } from "../../assembly/brand.ts";
import { mail as mailFeature, SUPPORT_ROLE_ID } from "../../mail/feature.ts";
import { holderOfRole } from "../../mail/index.ts";
import { notifications } from "../../notifications/feature.ts";
import { work } from "../../work/feature.ts";
import { calendarOf } from "./calendar.ts";
import type { SupportThread, ThreadLedger } from "./thread-ledger.ts";

export interface SlaSweep {
  /** Conversations whose answer was due. */
  due: number;
  /** Of those, the ones that somebody had answered from the mailbox itself. */
  answered: number;
  overdue: number;
}

export type ResponseTimes = ReturnType<typeof createResponseTimes>;

const MOST_COUNTED = 20;

/** Keeps watch that customers get their first answer in time. Only a reply that has left stops the clock. */
export function createResponseTimes(brand: Brand, ledger: ThreadLedger) {
  const rowOf = (thread_id: string): SupportThread =>
    ledger.get(thread_id) ?? { id: thread_id, messages: 0, agent_replies: 0, counted: [] };
  const withCounted = (row: SupportThread, key: string): string[] => [...row.counted, key].slice(-MOST_COUNTED);

  function noteOutbound(thread_id: string, at = brand.clock.now()): void {
    const row = ledger.get(thread_id);
    if (!row) return;
    const { waiting, ...rest } = row;
    const [agent_replies, messages] = [row.agent_replies + 1, row.messages + 1];
    ledger.set(thread_id, {
      ...rest,
      ...(waiting && !isAnswer(waiting, Date.parse(at)) && { waiting }),
      last_outbound_at: at,
      agent_replies,
      messages,
    });
  }

  function noteReply(thread_id: string, key: string, at: string): void {
    const row = ledger.get(thread_id);
    if (!row || row.counted.includes(key)) return;
    ledger.set(thread_id, { ...row, counted: withCounted(row, key) });
    noteOutbound(thread_id, at);
  }

  /** People answer from the mailbox itself too. Only its Sent folder proves that. */
  async function noteOutsideReply(thread_id: string): Promise<void> {
    const { messages, outbox } = await brand.use(mailFeature);
    const waiting = ledger.get(thread_id)?.waiting;
    const reply = messages.thread(thread_id).find((mail) => {
      const isOurSend = mail.message_id !== undefined && outbox.store.byMessageId(mail.message_id) !== undefined;
      const isAutomatic = mail.headers["auto-submitted"]?.toLowerCase().startsWith("auto") === true;
      return mail.folder_kind === "sent" && !isOurSend && !isAutomatic && isAnswer(waiting, messageTime(mail));
    });
    if (reply) noteReply(thread_id, reply.message_id ?? reply.id, new Date(messageTime(reply)).toISOString());
  }

  /** Whoever works on the conversation, else whoever holds the desk, else the owner. */
  async function holderOf(thread_id: string): Promise<{ person_id: string; title: string }> {
    const [matter] = (await brand.use(work)).work.listMatters({ kind: "conversation", thread: thread_id, limit: 1 });
    const assignment = brand.server.roles.assignments.get(matter?.position_id ?? "");
    const holder = assignment && !assignment.revoked_at ? assignment : holderOfRole(brand, SUPPORT_ROLE_ID);
    const { person_id } = holder ?? brand.anchor() ?? brand.server.startup;
    return { person_id, title: matter?.title ?? "一位客户的来信" };
  }

  /** False when somebody has answered meanwhile. */
  async function tellHolder(thread_id: string): Promise<boolean> {
    const { person_id, title } = await holderOf(thread_id);
    const thread = ledger.get(thread_id);
    if (!thread?.waiting) return false;
    brand.server.shared(notifications).notify({
      workspace_id: brand.id,
      person_id,
      category: "alert",
      text: `${title}：过了首次回复的时限，还没有回信`,
      href: `/messages?view=all&thread=${encodeURIComponent(thread_id)}`,
      key: `support_sla:${thread_id}`,
    });
    ledger.set(thread_id, { ...thread, waiting: { ...thread.waiting, was_told: true } });
    return true;
  }

  return {
    noteOutbound,

    /** For a mail of ours that the provider has taken. It may be told of again. */
    noteSend: (thread_id: string, outbox_id: string): void => noteReply(thread_id, outbox_id, brand.clock.now()),

    /** A customer's mail has come to the support desk. It may be told of again. */
    async noteInbound(mail: MessageRecord, classification: MessageClassification): Promise<void> {
      const calendar = await calendarOf(brand);
      await noteOutsideReply(mail.thread_id);
      const row = rowOf(mail.thread_id);
      const key = mail.message_id ?? mail.id;
      if (row.counted.includes(key)) return;
      const counted = { ...row, messages: row.messages + 1, counted: withCounted(row, key) };
      if (mail.triage?.needs_reply === false || isMachineMail(mail) || isAmazonNotice(mail))
        return ledger.set(row.id, counted);
      // They have waited since they wrote, also where this server was off. A date to come is a wrong clock.
      const since = new Date(Math.min(messageTime(mail), Date.parse(mail.received_at))).toISOString();
      const { first_response_minutes } = targetsFor(classification);
      const due_at = addWorkingMinutes(since, first_response_minutes, calendar);
      const { waiting = { since, due_at } } = row;
      const sooner = Date.parse(due_at) < Date.parse(waiting.due_at) ? due_at : waiting.due_at;
      ledger.set(row.id, { ...counted, waiting: { ...waiting, due_at: sooner } });
    },

    /** What the customer has written since our last reply, oldest first. */
    async unanswered(thread_id: string): Promise<MessageRecord[]> {
      const mails = oldestFirst((await brand.use(mailFeature)).messages.thread(thread_id));
      // Not every reply of ours is filed in a folder that is read.
      const answered_ms = Date.parse(ledger.get(thread_id)?.last_outbound_at ?? "") || 0;
      return mails
        .slice(mails.findLastIndex(({ folder_kind }) => folder_kind === "sent") + 1)
        .filter((mail) => !isOwnMessage(mail) && messageTime(mail) >= answered_ms);
    },

    isOverdue(thread_id: string): boolean {
      const due_at = ledger.get(thread_id)?.waiting?.due_at;
      return due_at !== undefined && Date.parse(due_at) <= Date.parse(brand.clock.now());
    },

    /** Tells the holder of each conversation that is overdue, once for each wait. */
    async sweepSla(): Promise<SlaSweep> {
      const due = ledger.dueBy(Date.parse(brand.clock.now()));
      let overdue = 0;
      for (const { id } of due) {
        await noteOutsideReply(id);
        if (await tellHolder(id)) overdue += 1;
      }
      return { due: due.length, answered: due.length - overdue, overdue };
    },
  };
}

/** A mail's date has whole seconds. */
function isAnswer(waiting: SupportThread["waiting"], sent_ms: number): boolean {
  return waiting !== undefined && sent_ms >= Math.floor(Date.parse(waiting.since) / 1000) * 1000;
}

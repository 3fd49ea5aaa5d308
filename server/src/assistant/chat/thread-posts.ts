/*
 * Writes what other features have to tell into a person's thread, and handles meeting plans and
 * the undoing of their notes. Posting goes through `ensureThread`, so the thread comes into being
 * with the first need for it. Planning, confirming and undoing depend on the optional `fanout`
 * port: without it a meeting plan is quietly left out, while the two direct requests fail with an
 * error. Planning and undoing both wait on that port, so each guards against a second request that
 * arrives meanwhile.
 */
import { ApiError, type AssistantPort, type FanoutPlan, type InboundNote } from "@plenvaro/api";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { oneLine } from "../one-line.ts";
import type { AssistantPorts, MeetingItem } from "../ports.ts";
import type { Chats } from "./chats.ts";
import { messageView } from "./records.ts";

export interface InboundFacts {
  title: string;
  from: string;
  summary?: string;
  kind?: string;
  thread_id?: string;
  /** It should not wait. */
  escalate?: boolean;
}

export interface MeetingResult {
  meeting_id: string;
  title: string;
  source_name: string;
  summary?: string;
  items: MeetingItem[];
  followups?: JsonObject[];
}

/** What other features tell a person through their assistant. */
export interface ThreadPosts extends Pick<AssistantPort, "inboundNotes" | "confirmFanout" | "undoFanoutNotes"> {
  /** For a message that no position covers. */
  postInbound(actor: Actor, facts: InboundFacts): void;
  /**
   * The `inbound` part stays on the stored message, from which `inboundNotes` later reads it back.
   */
  postAssistantNote(actor: Actor, note: { text: string; inbound: InboundNote }): void;
  /** Nothing for a meeting that was posted before, or that leaves nothing to plan. */
  postMeetingPlan(actor: Actor, meeting: MeetingResult): Promise<FanoutPlan | undefined>;
}

export function createThreadPosts(
  chats: Chats,
  fanout: AssistantPorts["fanout"] | undefined,
  clock: Clock,
): ThreadPosts {
  const { store } = chats;
  // Ids of the messages whose notes are being undone right now. It covers the time until
  // `notes_undone_at` is stored.
  const undoing = new Set<string>();
  const threadId = (actor: Actor): string => chats.ensureThread(actor).id;

  return {
    postInbound: (actor, facts) =>
      void chats.say(threadId(actor), { text: assistantInboundLine(facts), quotes_outside: true }),
    postAssistantNote: (actor, note) => void chats.say(threadId(actor), { ...note, quotes_outside: true }),

    inboundNotes({ person_id }) {
      // Looks the thread up without creating it, so merely asking leaves no empty thread behind.
      const thread = store.threadOf(person_id);
      return thread ? store.lastInboundNotes(thread.id).flatMap(({ inbound }) => inbound ?? []) : [];
    },

    async postMeetingPlan(actor, { meeting_id, title, source_name, summary, items, followups }) {
      // Asked twice: first to spare the planning, then again after the await, when another request
      // may have posted the same meeting. Nothing is awaited between the second check and `say`.
      const isPosted = (): boolean => store.meetingPlan(threadId(actor), meeting_id) !== undefined;
      if (!fanout || isPosted()) return undefined;
      // The plan keeps this source, which is how the meeting's id gets into the stored message;
      // the text names only the title.
      const source = { name: source_name, kind: "meeting", meeting_id };
      const plan = await fanout.planMeeting(actor, { title, source, summary, drafts: items.map(draftOf), followups });
      if (!plan || isPosted()) return undefined;
      chats.say(threadId(actor), { text: meetingPlanText(title, items), fanout: plan });
      return plan;
    },

    async confirmFanout(actor, request) {
      if (!fanout) throw new ApiError("not_implemented", "这里没有「助理」");
      return fanout.confirm(actor, request);
    },

    async undoFanoutNotes(actor, session_id, batch_id) {
      chats.own(actor, session_id);
      if (!fanout) throw new ApiError("not_implemented", "这里没有「助理」");
      const message = store.fanoutSummary(session_id, batch_id);
      const summary = message?.fanout_summary;
      if (!message || !summary) throw new ApiError("not_found", "没有这一批的汇总（可能已经删了）");
      if (summary.note_card_ids.length === 0) throw new ApiError("conflict", "这一批没有写进知识库的口径");
      // The stored time refuses a repeat after an undo has finished, the set one that arrives
      // while the first is still running.
      if (summary.notes_undone_at || undoing.has(message.id)) throw new ApiError("conflict", "这一批已经撤销过了");
      undoing.add(message.id);
      try {
        // The number of notes that were really retired, which may be lower than the number of ids.
        // If this throws, nothing is marked and the person can try again.
        const notes_undone = await fanout.undoNotes(actor, summary.note_card_ids);
        const undone = { ...message, fanout_summary: { ...summary, notes_undone_at: clock.now(), notes_undone } };
        // Storing it would bring back a message of a chat that was deleted meanwhile.
        if (store.message(message.id)) store.putMessage(undone);
        return { summary: messageView(undone) };
      } finally {
        // Also runs after a failure, or the batch could not be undone until a restart.
        undoing.delete(message.id);
      }
    },
  };
}

function assistantInboundLine({ title, from, summary, escalate }: InboundFacts): string {
  // Without a summary the colon goes as well, so the line ends right after the title.
  const gist = summary ? `：${oneLine(summary, 120)}` : "";
  const next = escalate ? "比较急，请你尽快看一眼。" : "没有岗位管这类消息，你看看怎么处理。";
  return `${oneLine(from, 60)} 发来「${oneLine(title, 60)}」${gist}。${next}`;
}

function draftOf({ kind, text, position, why, due, quote, flags }: MeetingItem): MeetingItem {
  // Drops what is undefined, an empty string or an empty list, so that a draft has only the keys
  // that say something.
  const given = Object.entries({ position, why, due, quote, flags }).filter(([, value]) => value?.length);
  return { kind, text, ...Object.fromEntries(given) };
}

function meetingPlanText(title: string, items: MeetingItem[]): string {
  // Whatever isn't a task counts as a note. Five items with three tasks and one flagged give `3
  // 件事、2 条口径，其中 1 条要你先确认`.
  const tasks = items.filter(({ kind }) => kind === "task").length;
  const notes = items.length - tasks;
  const held = items.filter(({ flags }) => flags?.length).length;
  // A count of zero turns into false and is filtered out. With no items at all this is empty and
  // the text below falls back to `没有要分的事`, as for a meeting that leaves only follow-ups.
  const what = [tasks > 0 && `${tasks} 件事`, notes > 0 && `${notes} 条口径`].filter(Boolean).join("、");
  const toConfirm = held > 0 ? `，其中 ${held} 条要你先确认` : "";
  return `会议「${title}」整理好了：${what || "没有要分的事"}${toConfirm}。看一眼，点「就这样」就分下去。`;
}

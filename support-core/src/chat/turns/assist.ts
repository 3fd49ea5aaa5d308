import { MINUTE_MS } from "@plenvaro/contracts/durations";

export const CHAT_ASSIST_TIMEOUTS = {
  reminder_ms: 3 * MINUTE_MS,
  deadline_ms: 10 * MINUTE_MS,
  /** Who was seen longer ago has left. The widget reports far more often. */
  presence_ms: 2 * MINUTE_MS,
} as const;

/** Only a longer wait gets a reminder before its deadline. */
export const ASSIST_MID_REMINDER_THRESHOLD_SECONDS = 180;

export interface ChatAssistSchedule {
  requested_at: string;
  remind_at: string;
  deadline_at: string;
}

export interface VisitorSightings {
  now: string;
  last_seen_at?: string;
  last_visitor_message_at?: string;
}

/** A chat that waits for a person. */
export interface ChatAssist extends VisitorSightings {
  requested_at: string;
  /** Where the merchant set how long a visitor waits. */
  wait_seconds?: number;
  /** Where it was stored with the request. */
  deadline_at?: string;
  reminded_at?: string;
}

export type ChatAssistDecision =
  | { action: "email_follow_up"; reason: "assist_deadline_reached" }
  | { action: "remind"; reason: "reminder_due" }
  | {
      action: "wait";
      reason: "already_reminded" | "before_deadline" | "before_reminder" | "visitor_away";
      next_check_at: string;
    };

export function chatAssistSchedule(requested_at: string, wait_seconds?: number): ChatAssistSchedule {
  const { reminder_ms, deadline_ms } = CHAT_ASSIST_TIMEOUTS;
  const wait_ms = wait_seconds === undefined ? deadline_ms : wait_seconds * 1000;
  const after = (ms: number) => new Date(Date.parse(requested_at) + ms).toISOString();
  return {
    requested_at: after(0),
    remind_at: after(isRemindedMidway(wait_seconds) ? reminder_ms : wait_ms),
    deadline_at: after(wait_ms),
  };
}

/** A time that can't be read counts as never. */
export function isVisitorPresent({ now, last_seen_at, last_visitor_message_at }: VisitorSightings): boolean {
  const seen = [last_seen_at, last_visitor_message_at].map((at) => Date.parse(at ?? "") || 0);
  const last = Math.max(...seen);
  return last > 0 && Date.parse(now) - last <= CHAT_ASSIST_TIMEOUTS.presence_ms;
}

/** Whether to remind a waiting visitor, to go on by mail, or to look again later. */
export function evaluateChatAssist(assist: ChatAssist): ChatAssistDecision {
  const { requested_at, wait_seconds, reminded_at } = assist;
  const { remind_at, deadline_at: usual } = chatAssistSchedule(requested_at, wait_seconds);
  const { deadline_at = usual } = assist;
  const now = Date.parse(assist.now);
  if (now >= Date.parse(deadline_at)) return { action: "email_follow_up", reason: "assist_deadline_reached" };
  if (reminded_at !== undefined) return { action: "wait", reason: "already_reminded", next_check_at: deadline_at };
  if (!isRemindedMidway(wait_seconds)) return { action: "wait", reason: "before_deadline", next_check_at: deadline_at };
  if (now < Date.parse(remind_at)) return { action: "wait", reason: "before_reminder", next_check_at: remind_at };
  if (!isVisitorPresent(assist)) return { action: "wait", reason: "visitor_away", next_check_at: deadline_at };
  return { action: "remind", reason: "reminder_due" };
}

function isRemindedMidway(wait_seconds: number | undefined): boolean {
  return wait_seconds === undefined || wait_seconds > ASSIST_MID_REMINDER_THRESHOLD_SECONDS;
}

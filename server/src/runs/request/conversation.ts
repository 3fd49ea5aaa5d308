import type { RunTurn } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { MatterEvent, RunStart, Work } from "@plenvaro/work";
import { BRIEF_ENTRY, recordOfTurn, turnsOf, type Turn } from "./matter-history.ts";
import { messageBrief } from "./message-brief.ts";

/** More than the history's budget holds of ordinary turns. What lies before them is in the matter's summary. */
const NEWEST_ENTRIES = 200;

/** A matter's conversation at the moment a run starts. What is said later steers the run. */
export interface Conversation {
  prior: Turn[];
  /** What started the run. */
  opening: RunTurn[];
  /** The brief as the model gets it. */
  brief: string;
  hasCards: boolean;
  /** The last words of the outsider whom the matter is with. */
  inbound?: string | undefined;
}

/**
 * `said` holds the messages by which the run's person started it, and only those count as their words. `waiting` are
 * messages that will get a run of their own.
 */
export function openConversation(
  work: Work,
  { matter, brief, continuation }: RunStart,
  said: readonly MatterEvent[],
  waiting: readonly MatterEvent[],
): Conversation {
  const events = work.timelinePage(matter.id, { limit: NEWEST_ENTRIES }).timeline;
  const turns = turnsOf(events);
  const hasCards = events.some(({ kind }) => kind === "card");
  const inbound = turns.findLast(({ who }) => who === "来信")?.event.text;
  const apart = new Set([...said, ...waiting].map(({ id }) => id));
  const prior = turns.filter(({ event }) => !apart.has(event.id));
  if (continuation) return { hasCards, inbound, prior, opening: [{ by: "system", ...continuation }], brief };
  if (said.length === 0) return { hasCards, inbound, ...openedBySystem(prior, brief) };
  const own = said.flatMap((message) => turns.find(({ event }) => event.id === message.id) ?? turnsOf([message]));
  return {
    hasCards,
    inbound,
    prior,
    // Without the attachments' labels: a file's name is not something that the person said.
    opening: own.map((turn) => recordOfTurn({ ...turn, text: turn.event.text })),
    brief: own.map(({ event }) => messageBrief(event, eventsBefore(events, event))).join("\n\n"),
  };
}

function eventsBefore(events: readonly MatterEvent[], { id }: MatterEvent): readonly MatterEvent[] {
  const index = events.findIndex((event) => event.id === id);
  return index < 0 ? events : events.slice(0, index);
}

/** The last unanswered message is left out of the history when the brief repeats it. */
function openedBySystem(turns: Turn[], brief: string): Omit<Conversation, "hasCards"> {
  const last = turns.findLast(({ who }) => who !== "系统");
  const pending = last && last.who !== "你" && last.event.text.trim() !== "" ? last : undefined;
  if (!pending || !brief.includes(pending.event.text.trim())) {
    const prior = turns.filter(({ event }) => event.kind !== BRIEF_ENTRY || event.text !== brief);
    return { prior, opening: [{ by: "system", text: brief }], brief };
  }
  const prior = turns.filter((turn) => turn !== pending);
  const whole = brief + pending.text.slice(pending.event.text.trim().length);
  if (pending.who !== "来信") return { prior, opening: [{ by: "system", text: brief }], brief: whole };
  return { prior, opening: [{ by: "inbound", text: brief }], brief: `来信：\n${EXTERNAL_FENCE.fencePayload(whole)}` };
}

import { membersOf } from "@plenvaro/contracts/cards";
import type { RunRequest } from "@plenvaro/contracts/runs";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { cardAskedFor, humanTurnIn, previousAgentTurn } from "../runs/index.ts";
import type { AutomationHost } from "./automation-task.ts";
import { asksToSchedule } from "./words.ts";

const TOOL = "schedule_create";
const NEWEST_ENTRIES = 200;

/** The words of the run's own person in this turn. Nothing when they asked for a card, or somebody else spoke last. */
export function personSaid(request: RunRequest): string | undefined {
  const said = humanTurnIn(request);
  return cardAskedFor(said, TOOL, previousAgentTurn(request)) ? undefined : said;
}

export function wasAskedFor(request: RunRequest): boolean {
  return asksToSchedule(personSaid(request) ?? "");
}

/**
 * The same from the records, for a task that waits: its owner's message asked for it, started the run that raised its
 * card, and nobody spoke between the two.
 */
export function madeByUser(
  { brand, work }: AutomationHost,
  { origin, approval, owner, created_at }: ScheduledTask,
): boolean {
  const run_id = approval && brand.cards.get(approval)?.evidence.run_id;
  if (!run_id || !origin || !work.getMatter(origin.conversation_id)) return false;
  const { timeline } = work.timelinePage(origin.conversation_id, { limit: NEWEST_ENTRIES });
  const raisedAt = timeline.findIndex(({ approval_item_id }) => approval_item_id === approval);
  const message = timeline.slice(0, Math.max(raisedAt, 0)).findLast(({ kind }) => kind === "human_message");
  if (message?.actor.kind !== "person" || message.actor.id !== owner || message.at > created_at) return false;
  const [started] = brand.events.read({ run_id, types: ["run.started"], limit: 1 });
  if (membersOf(started?.payload).message_id !== message.id) return false;
  return asksToSchedule(message.text) && !cardAskedFor(message.text, TOOL);
}

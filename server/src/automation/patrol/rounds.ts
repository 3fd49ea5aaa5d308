/*
 * Holds the patrol's four searches: idle matters, cards left waiting, troubled runs and
 * automations that keep going wrong. The first three only read and return findings. The last also
 * pauses the automation and asks its owner whether to resume it, using a flag in the task's params
 * to tell its own pauses from a person's.
 */
import { isQueueCard, membersOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { titleOf, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import type { RecorderStore } from "../../runs/recorder/recorder-store.ts";
import { addressedToHolder, isAwaitingApproval } from "../../schedule/index.ts";
import { dropCard, PATROL_PAUSED, suspend, TASK_CARD } from "../approval.ts";
import { liveAutomations, type AutomationHost } from "../automation-task.ts";
import { factOf, type Finding } from "./findings.ts";
import { streakOf, unresolvedSayDo } from "./verdicts.ts";

const STALE_DAYS = 7;
const WAITING_DAYS = 3;
const RUN_DAYS = 7;
/**
 * How many fires in a row must have gone wrong before an automation is paused.
 */
const STREAK = 3;

/** Of those that the report's reader may see. */
export function staleMatters({ work, viewerOf }: AutomationHost, person_id: string): Finding[] {
  const open = work.listMatters({ status: ["open", "waiting"], archived: false, visible_to: viewerOf({ person_id }) });
  return open.flatMap(({ id, title, context }): Finding[] => {
    // Whole days are counted, so 6 days and 23 hours is 6 and not yet stale.
    const idle_days = daysBetween(context.last_activity, work.now());
    return idle_days >= STALE_DAYS ? [{ kind: "stale_matter", matter_id: id, title, idle_days }] : [];
  });
}

/** The patrol's own questions are not among them. */
export function waitingCards({ brand: { cards, clock } }: AutomationHost, person_id: string): Finding[] {
  return cards
    .getMany(cards.idsOf({ person_id, order: "queue" }))
    .flatMap(({ id, kind, title, payload, created_at }): Finding[] => {
      const wait_days = daysBetween(created_at, clock.now());
      const { kind: changeKind, form } = membersOf(payload);
      // The form check leaves out the questions raised by askToResume.
      const isWaiting = wait_days >= WAITING_DAYS && isQueueCard(kind, changeKind) && form !== PATROL_PAUSED;
      return isWaiting ? [{ kind: "waiting_card", card_id: id, title, wait_days }] : [];
    });
}

export function troubledRuns(harness: RecorderStore, until: string): Finding[] {
  const since = new Date(Date.parse(until) - RUN_DAYS * DAY_MS).toISOString();
  return harness.runsBetween({ since, until }).flatMap(({ run_id, role_id, outcome }): Finding[] => {
    // A run still under way has no result to judge yet.
    if (outcome === "running") return [];
    const soft_failures = harness.callsOf(run_id).filter(({ error_kind }) => error_kind === "soft_failure").length;
    const say_do = unresolvedSayDo(harness, run_id);
    // One soft failure or one unresolved claim is enough, even if the run's other calls worked.
    return soft_failures + say_do > 0 ? [{ kind: "run_trouble", run_id, role_id, soft_failures, say_do }] : [];
  });
}

/** Pauses the automations that keep going wrong, and asks each one's owner. One that a person paused is left alone. */
export async function pauseFailing(
  host: AutomationHost,
  harness: RecorderStore,
): Promise<{ findings: Finding[]; paused: string[] }> {
  const findings: Finding[] = [];
  const paused: string[] = [];
  for (const { id } of liveAutomations(host)) {
    // Read again: the cards of those before it took time.
    const task = host.scheduler.get(id);
    // A task that the patrol paused earlier stays in the search, so its finding persists and a
    // missing card can still be raised. A paused task without the flag was stopped by somebody
    // else and is passed over.
    const wasPaused = task?.state === "paused" && task.params?.[PATROL_PAUSED] === true;
    if (!task || isAwaitingApproval(task) || !(wasPaused || task.state === "active" || task.state === "running"))
      continue;
    // Gives nothing if fewer than three fires are logged or one of them was good or can't be
    // judged.
    const streak = streakOf({ fireLog: host.fireLog, harness }, id, STREAK);
    if (!streak) continue;
    const { kind, detail } = streak;
    const finding: Finding = {
      kind: "automation_trouble",
      task_id: id,
      title: titleOf(task),
      streak: kind,
      count: STREAK,
      detail,
      paused: true,
    };
    findings.push(finding);
    if (!wasPaused) {
      // Dropping the old card begins with the task as it was read before the pause. It is awaited
      // after the pause has been requested, and before the new question goes out.
      const dropping = dropCard(host, task);
      suspend(host, id, PATROL_PAUSED);
      await dropping;
      paused.push(id);
    }
    // Also for one whose card a crash kept from being raised.
    if (!wasPaused || task.approval === undefined) await askToResume(host, task, factOf(finding));
  }
  return { findings, paused };
}

async function askToResume({ brand, scheduler }: AutomationHost, task: ScheduledTask, fact: string): Promise<void> {
  const { id, role_id, owner } = task;
  const card = await brand.cards.propose({
    ...addressedToHolder(owner),
    kind: TASK_CARD,
    role_id,
    subject: { object: { type: TASK_CARD, id } },
    dedupe_key: `${brand.id}:${PATROL_PAUSED}:${id}`,
    title: `要不要恢复这条定时：${titleOf(task)}`,
    summary: fact,
    payload: { form: PATROL_PAUSED, task_id: id, title: titleOf(task) },
    proposer: { kind: "system", id: "patrol" },
  });
  // Recording the card is what marks the question as asked. If a crash comes first, the next
  // patrol proposes it again under the same dedupe key.
  scheduler.update(id, { approval: card.id });
}

function daysBetween(from: string, to: string): number {
  // Rounds down, so a day counts once it is complete.
  return Math.floor((Date.parse(to) - Date.parse(from)) / DAY_MS);
}

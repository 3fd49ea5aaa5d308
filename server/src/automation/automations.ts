/*
 * Builds the automations of one brand. It opens the shared scheduler and the brand's own store,
 * and joins them with the work module into one host, which the functions behind the methods
 * receive. The seen log stays outside the host: only the patrol and `followResume` get it, so that
 * a resume can clear what was noted about a task.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { FireContext, ScheduledTask } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../assembly/brand.ts";
import { schedule } from "../schedule/feature.ts";
import { work } from "../work/feature.ts";
import { dropCard, followCard, PATROL_PAUSED } from "./approval.ts";
import { changeParams, type AutomationHost } from "./automation-task.ts";
import { createAutomationTask } from "./create.ts";
import { retimeTask } from "./edit.ts";
import { sqliteFireCounter, sqliteFireLog } from "./fires/fire-records.ts";
import { fireAutomation, type FireResult } from "./fires/fire.ts";
import { AUTOMATION_FILE } from "./migrations.ts";
import { runPatrol } from "./patrol/patrol.ts";
import { sqliteSeenLog, type SeenLog } from "./patrol/seen-log.ts";
import { areAutomationsOn, AUTOMATION_HANDLER } from "./settings.ts";
import { passAtStart } from "./start-pass.ts";
import type { ScheduleToolName } from "./tools/offers.ts";
import { callScheduleTool } from "./tools/schedule-tools.ts";

export interface Seed extends Required<Omit<Actor, "workspace_id">> {
  matter_id: string;
  title: string;
  prompt: string;
  selector: JsonObject;
}

export interface Automations {
  callTool(name: ScheduleToolName, call: ToolCall): Promise<ToolResult>;
  /** A standing automation of a feature, under the rules for an agent's. Gives its id, or nothing when none was made. */
  seed(input: Seed): Promise<string | undefined>;
  retime(task: ScheduledTask, selector: JsonObject): Promise<ScheduledTask>;
  fire(fire: FireContext): Promise<FireResult>;
  followCard(card_id: string): void;
  followResume(task_id: string): Promise<void>;
  passAtStart(): Promise<void>;
  patrol(signal: AbortSignal): Promise<{ candidates: number; paused: number; card: boolean; work_done: number }>;
}

export async function createAutomation(brand: Brand): Promise<Automations> {
  const { scheduler } = await brand.server.shared(schedule).open();
  const file = brand.openStore(AUTOMATION_FILE);
  const records = { file, fireCounter: sqliteFireCounter(file), fireLog: sqliteFireLog(file) };
  const host: AutomationHost = { ...(await brand.use(work)), brand, scheduler, ...records };
  // The clock is passed as a function, so the log can ask for the time when it needs it, not just
  // once here.
  const seen = sqliteSeenLog(file, () => brand.clock.now());
  return {
    callTool: (name, call) => callScheduleTool(host, name, call),
    seed: (input) => seed(host, input),
    retime: (task, selector) => retimeTask(host, task, selector),
    fire: (fire) => fireAutomation(host, fire),
    followCard: (card_id) => followCard(host, card_id),
    followResume: (task_id) => followResume(host, seen, task_id),
    passAtStart: () => passAtStart(host),
    async patrol(signal) {
      const { candidates, paused, card_id } = await runPatrol(host, seen, signal);
      const card = card_id !== undefined;
      // Two paused tasks and a card make a `work_done` of 3; a patrol that did neither gives 0.
      return { candidates: candidates.length, paused: paused.length, card, work_done: paused.length + Number(card) };
    },
  };
}

/**
 * Takes the same path as an agent's new automation, so the id may belong to a task that is still
 * paused and waits for its card.
 */
async function seed(
  host: AutomationHost,
  { person_id, role_id, assignment_id, ...content }: Seed,
): Promise<string | undefined> {
  const { id: workspace_id, server } = host.brand;
  if (!areAutomationsOn(server.env)) return undefined;
  const actor = { workspace_id, person_id, role_id, assignment_id };
  try {
    // A failure is reported and swallowed here, so the caller sees the same undefined as when
    // automations are switched off.
    return (await createAutomationTask(host, { ...content, actor, target: "this_session", created_by: "agent" })).id;
  } catch (error) {
    server.report(`setting up an automation on ${content.matter_id}`, error);
    return undefined;
  }
}

/** However it was resumed, an automation starts with a clean record, and is reported anew if it goes on failing. */
async function followResume(host: AutomationHost, seen: SeenLog, task_id: string): Promise<void> {
  const task = host.scheduler.get(task_id);
  // A task that is gone, belongs to another handler or isn't running again is left as it is.
  if (task?.handler !== AUTOMATION_HANDLER || (task.state !== "active" && task.state !== "running")) return;
  host.fireLog.reset(task_id);
  seen.forget(`task:${task_id}`);
  // `resume` has removed the mark already, so a task that came back that way ends here. One
  // resumed by other means still carries it, and may still name a card that asks about it.
  if (!task.params?.[PATROL_PAUSED]) return;
  changeParams(host.scheduler, task_id, { [PATROL_PAUSED]: undefined });
  // `dropCard` reads the stored task again before it writes, so the older `task` passed here
  // doesn't bring the mark back. It is needed for the id of the card.
  await dropCard(host, task);
}

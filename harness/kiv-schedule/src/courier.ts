import type { Agent } from "@quorvane-ai/kiv-agent";
import type { MessageId } from "@quorvane-ai/kiv-brand";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import {
  type DeliveryRetention,
  isRecurring,
  type PendingDelivery,
  type Reminder,
  renderRecurringReminderBatchFraming,
  renderReminderFraming,
  resolveRecurringOccurrence,
  type ScheduleTask,
} from "@quorvane-ai/kiv-schedule-records";
import type { Context } from "@quorvane-ai/trellon";
import { type Destinations, sessionOf } from "./destinations.ts";
import { advanced, delivered } from "./receipts.ts";
import type { TaskTable } from "./task-table.ts";

export interface CourierParts {
  readonly ctx: Context;
  readonly tasks: TaskTable;
  readonly destinations: Destinations;
  readonly retention: DeliveryRetention;
  /** Tasks that were held can be due again. */
  readonly onReleased: () => void;
}

/** Brings reminders into sessions, each occurrence once. Its deliveries run inside a slot of the tasks' queue. */
export class Courier {
  /** The tasks whose session is still working on their last delivery, each with the end of that work. */
  readonly executing = new Map<string, Promise<void>>();
  private readonly parts: CourierParts;

  constructor(parts: CourierParts) {
    this.parts = parts;
  }

  /** Delivers tasks that share a destination as one message. */
  async deliverDue(group: readonly [ScheduleTask, ...ScheduleTask[]]): Promise<void> {
    const agent = await this.parts.destinations.open(group[0]);
    const unsent: ScheduleTask[] = [];
    for (const task of group) if (!(await this.recover(agent, task))) unsent.push(task);
    if (unsent.length === 0) return;

    const acceptedAt = Date.now();
    const due = unsent.map((task) => {
      const { record } = task;
      const occurrence = isRecurring(record)
        ? resolveRecurringOccurrence(record, acceptedAt)
        : { occurrenceAt: record.scheduledAt };
      return { task, occurrence };
    });
    const message = messageOf(due.map(({ task, occurrence }) => ({ record: task.record, ...occurrence })));
    const sending = { messageId: message.id, targetSessionId: agent.id };
    // Before the send: after a crash, the message id tells whether the reminder has arrived.
    for (const { task, occurrence } of due) {
      await this.parts.tasks.put({ ...task, pendingDelivery: { ...sending, occurrence } });
    }
    const deliveredAt = await this.send(agent, message, unsent);
    for (const { task, occurrence } of due) await this.advance(task, { ...sending, occurrence }, deliveredAt);
  }

  /** Delivers a task out of turn, and answers its row. */
  async deliverNow(task: ScheduleTask): Promise<ScheduleTask> {
    const { pendingDelivery, ...settled } = task;
    const agent = await this.parts.destinations.open(settled);
    const scheduledAt = new Date().toISOString();
    const message = messageOf([{ record: task.record, occurrenceAt: scheduledAt }]);
    const deliveredAt = await this.send(agent, message, [task]);
    const receipt = { messageId: message.id, scheduledAt, deliveredAt, targetSessionId: agent.id };
    // An occurrence that may have arrived keeps its mark, or it would be sent again.
    const row = { ...delivered(task, receipt, this.parts.retention), ...(pendingDelivery && { pendingDelivery }) };
    await this.parts.tasks.put(row);
    return row;
  }

  /** Applies the receipt of an earlier try whose message is in the session. False when there is none. */
  private async recover(agent: Agent, task: ScheduleTask): Promise<boolean> {
    const { pendingDelivery } = task;
    const arrivedAt = pendingDelivery && arrivalOf(agent, pendingDelivery.messageId);
    if (pendingDelivery === undefined || arrivedAt === undefined) return false;
    await this.acknowledge(agent);
    await this.advance(task, pendingDelivery, new Date(arrivedAt).toISOString());
    return true;
  }

  private advance(task: ScheduleTask, { occurrence, ...sent }: PendingDelivery, deliveredAt: string): Promise<void> {
    const receipt = { ...sent, scheduledAt: occurrence.occurrenceAt, deliveredAt };
    return this.parts.tasks.put(advanced(task, occurrence, receipt, this.parts.retention));
  }

  /** Answers when the session's log had the message. */
  private async send(agent: Agent, message: UserMessage, tasks: readonly ScheduleTask[]): Promise<string> {
    agent.followup(message);
    const held = tasks.filter((task) => sessionOf(task) !== undefined).map(({ record }) => record.id);
    const release = (): void => {
      for (const id of held) if (this.executing.get(id) === execution) this.executing.delete(id);
    };
    const execution: Promise<void> = agent.whenIdle().then(release);
    for (const id of held) this.executing.set(id, execution);
    try {
      await this.acknowledge(agent);
    } catch (error) {
      release();
      throw error;
    }
    if (held.length > 0) void execution.then(this.parts.onReleased);
    return new Date().toISOString();
  }

  private async acknowledge({ session }: Agent): Promise<void> {
    if (await this.parts.ctx.sessions.flush(session)) return;
    throw new Error("Session persistence did not acknowledge the reminder");
  }
}

function messageOf(reminders: readonly Reminder[]): UserMessage {
  const only = reminders.length === 1 ? reminders[0] : undefined;
  const text = only ? renderReminderFraming(only) : renderRecurringReminderBatchFraming(reminders);
  return createUserMessage({ content: [{ type: "text", text }], source: { kind: "schedule" } });
}

/** When a message entered the agent's inbox. Nothing if it never did, or if a crash has lost it since. */
function arrivalOf({ session, inbox }: Agent, id: MessageId): number | undefined {
  const isIt = (message: UserMessage): boolean => message.id === id;
  const events = session.snapshotEvents();
  const arrival = events.findLast((event) => event.type === "agent/inbox/spliced" && event.data.inserted.some(isIt));
  if (arrival === undefined) return undefined;
  const since = events.slice(arrival.seq);
  // A turn takes a message out of the inbox before it logs it for the model.
  const isKept = inbox.nextTurn.some(isIt) || since.some((event) => event.type === "user/message" && isIt(event.data));
  const hasCrashed = since.some((event) => event.type === "turn/end" && event.data.reason.kind === "interrupted");
  return isKept || !hasCrashed ? arrival.time : undefined;
}

import {
  appendDelivery,
  type DeliveryReceipt,
  type DeliveryRetention,
  involvedSessions,
  nextUpdatedAt,
  type PendingDelivery,
  type ScheduleTarget,
  type ScheduleTask,
} from "@quorvane-ai/kiv-schedule-records";

/** The least time between two deliveries of a task into one session. */
const MIN_DELIVERY_INTERVAL_MS = 60_000;

/** The task with a receipt applied. It goes on waiting for the same occurrence. */
export function delivered(task: ScheduleTask, receipt: DeliveryReceipt, retention: DeliveryRetention): ScheduleTask {
  const { pendingDelivery: _, ...kept } = task;
  const target: ScheduleTarget =
    task.target.kind === "new_once" ? { kind: "session", sessionId: receipt.targetSessionId } : task.target;
  return {
    ...kept,
    target,
    involvedSessionIds: involvedSessions(task.involvedSessionIds, undefined, target),
    updatedAt: nextUpdatedAt(task, Date.parse(receipt.deliveredAt)),
    ...appendDelivery(task, receipt, retention),
  };
}

/** The task with a receipt applied, moved on to its next occurrence or ended. */
export function advanced(
  task: ScheduleTask,
  { occurrenceAt, nextScheduledAt }: PendingDelivery["occurrence"],
  receipt: DeliveryReceipt,
  retention: DeliveryRetention,
): ScheduleTask {
  return {
    ...delivered(task, receipt, retention),
    record: { ...task.record, scheduledAt: nextScheduledAt ?? occurrenceAt },
    status: nextScheduledAt === undefined ? "ended" : "active",
  };
}

/** When a task may take its next delivery. A late one doesn't delay a rule whose occurrences lie far enough apart. */
export function nextAdmissionAt({ record, target, lastDelivery }: ScheduleTask, newSessionIntervalMs: number): number {
  if (lastDelivery === undefined) return -Infinity;
  const interval = target.kind === "new" ? newSessionIntervalMs : MIN_DELIVERY_INTERVAL_MS;
  const onTime = Date.parse(lastDelivery.scheduledAt) + interval;
  return Date.parse(record.scheduledAt) >= onTime ? onTime : Date.parse(lastDelivery.deliveredAt) + interval;
}

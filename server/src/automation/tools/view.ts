import { titleOf, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import { formatScheduleLocalTime, type ScheduleRecord } from "@quorvane-ai/kiv-schedule-records";
import { isAwaitingApproval } from "../../schedule/index.ts";
import { deliveryMatterOf, recordOf, targetOf } from "../automation-task.ts";

const AWAITING_NOTE = "到点会往外发或写数据，已出卡请人确认，批了才开始。";
const PATROL_NOTE = "巡检因为它连着失败 / 空跑先停了它，要人在卡上点「恢复」才会再开始。";

/** What the tools show of an automation. */
export function automationView(task: ScheduledTask) {
  const record = recordOf(task);
  const { next_fire_at: scheduledAt = record.scheduledAt, last_fire_at } = task;
  return {
    ...record,
    title: titleOf(task),
    scheduledAt,
    scheduledAtLocal: localText(record, scheduledAt),
    target: targetOf(task),
    status: statusOf(task),
    updatedAt: task.updated_at,
    ...(last_fire_at && {
      lastDelivery: {
        scheduledAt: last_fire_at,
        deliveredAt: last_fire_at,
        targetSessionId: deliveryMatterOf(task) ?? "",
      },
    }),
    ...waitOf(task),
  };
}

/** "active" is said of every task that will fire. */
export function statusOf({ state }: ScheduledTask): string {
  return state === "running" ? "active" : state;
}

/** Why only a person can start it. */
export function waitOf(task: ScheduledTask): { approval?: "pending"; note?: string } {
  if (isAwaitingApproval(task)) return { approval: "pending", note: AWAITING_NOTE };
  return task.params?.patrol_paused ? { note: PATROL_NOTE } : {};
}

function localText(record: ScheduleRecord, instant: string): string {
  try {
    return formatScheduleLocalTime(record, instant);
  } catch {
    // A zone that this runtime no longer knows must not hide the task.
    return instant;
  }
}

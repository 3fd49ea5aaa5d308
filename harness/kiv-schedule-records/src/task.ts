import type { MessageId, SessionId } from "@quorvane-ai/kiv-brand";
import type { Occurrence } from "@quorvane-ai/kiv-schedule-time";
import type { ScheduleRecord } from "./record.ts";

/** What the sessions that a task opens are made with. */
export interface SessionCreation {
  readonly cwd?: string;
  readonly agentPreset?: string;
}

export type ScheduleTarget =
  | { readonly kind: "session"; readonly sessionId: SessionId }
  /** One session, whose id is reserved. The first delivery opens it. */
  | { readonly kind: "new_once"; readonly sessionId: SessionId; readonly create: SessionCreation }
  /** Another session for every delivery. */
  | { readonly kind: "new"; readonly create: SessionCreation };

export interface DeliveryReceipt {
  readonly messageId: MessageId;
  /** The occurrence that was served. */
  readonly scheduledAt: string;
  /** When the session's log had the message. */
  readonly deliveredAt: string;
  readonly targetSessionId: SessionId;
}

export interface DeliveryEntry extends DeliveryReceipt {
  readonly prompt?: string;
}

export interface DeliveryHistory {
  /** Oldest first. */
  readonly records: readonly DeliveryEntry[];
  readonly earlierRecordsUnavailable: boolean;
  readonly earlierRecordsPruned: boolean;
}

/** Stored before a reminder is sent, so that a retry can look whether it has arrived. */
export interface PendingDelivery {
  readonly messageId: MessageId;
  readonly targetSessionId: SessionId;
  readonly occurrence: Occurrence;
}

/** A record with its destination and what has become of it. Instants are canonical texts. */
export interface ScheduleTask {
  readonly record: ScheduleRecord;
  readonly target: ScheduleTarget;
  /** The sessions that are told about changes, in the order in which they came. */
  readonly involvedSessionIds: readonly SessionId[];
  readonly status: "active" | "paused" | "ended";
  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly lastDelivery?: DeliveryReceipt;
  readonly deliveryHistory: DeliveryHistory;
  readonly pendingDelivery?: PendingDelivery;
}

/** Who made or changed a task, and where it delivers. */
export function involvedSessions(
  current: readonly SessionId[],
  actor: SessionId | undefined,
  target: ScheduleTarget,
): SessionId[] {
  const joining = [actor, target.kind === "session" ? target.sessionId : undefined];
  return [...new Set([...current, ...joining.filter((id) => id !== undefined)])];
}

/** Every change moves `updatedAt` forward, even within a millisecond or under a clock that was set back. */
export function nextUpdatedAt({ updatedAt }: ScheduleTask, now: number): string {
  return new Date(updatedAt === undefined ? now : Math.max(now, Date.parse(updatedAt) + 1)).toISOString();
}

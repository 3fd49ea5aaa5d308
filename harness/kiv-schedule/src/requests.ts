import type { SessionId } from "@quorvane-ai/kiv-brand";
import type {
  SchedulePatch,
  ScheduleRecord,
  ScheduleTask,
  SessionCreation,
  TimingInput,
} from "@quorvane-ai/kiv-schedule-records";

export type RequestedTarget =
  | { readonly kind: "session"; readonly sessionId: SessionId }
  | { readonly kind: "new_once" | "new"; readonly create?: SessionCreation };

export interface CreateRequest {
  readonly title: string;
  readonly prompt: string;
  readonly timing: TimingInput;
  readonly target: RequestedTarget;
}

export interface EditRequest extends SchedulePatch {
  readonly id: string;
  readonly target?: RequestedTarget;
  /** Removes the task instead of changing it. The answer is the task as it was. */
  readonly remove?: boolean;
}

export interface ListRequest {
  /** True lists only active tasks, false only paused and ended ones. */
  readonly active?: boolean;
  /** From 1 through 500; by default 100. */
  readonly limit?: number;
  readonly offset?: number;
}

/** A task as every read hands it out. */
export type TaskEntry = ScheduleRecord &
  Omit<ScheduleTask, "record" | "deliveryHistory" | "pendingDelivery"> & {
    /** The session is still working on the last delivery. */
    readonly executionActive?: true;
    /** Until then the task takes no further delivery. */
    readonly deliveryFloorEndsAt?: string;
  };

export interface ListPage {
  readonly items: readonly TaskEntry[];
  readonly shown: number;
  readonly total: number;
  readonly limit: number;
  readonly offset: number;
}

/** The answer of an operation that found nothing to act on. */
export interface Miss {
  readonly id: string;
  readonly code: "schedule_not_found" | "schedule_execution_pending" | "delivery_cursor_not_found";
}

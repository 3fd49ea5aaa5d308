/*
 * Decides whether a new schedule takes effect at once or waits as pending, and gives the reason as
 * text. It stores nothing: the caller has to act on the verdict.
 */
import type { ScheduledTask } from "./task.ts";

/** What a task does when it fires. */
export type TaskEffect = "read_only" | "sends" | "writes";

export interface ApprovalQuestion {
  created_by: ScheduledTask["created_by"];
  effect: TaskEffect;
  /** Whether the person sets it for a position of their own. */
  own_assignment?: boolean;
}

export interface ApprovalVerdict {
  needs_approval: boolean;
  state: "active" | "pending";
  reason: string;
}

export function decideScheduleApproval({
  created_by,
  effect,
  own_assignment = true,
}: ApprovalQuestion): ApprovalVerdict {
  // For a user's own position the effect doesn't matter: even "writes" starts active.
  if (created_by === "user") {
    return own_assignment ? atOnce("本人给自己岗位设的定时，直接生效") : afterCard("给别人的岗位设定时，要那边点头");
  }
  // From here on own_assignment plays no part.
  if (effect === "read_only") return atOnce("只读 / 提醒类，直接生效并在对话里出卡");
  return afterCard(effect === "sends" ? "到点会往外发，先请你确认" : "到点会写数据，先请你确认");
}

function atOnce(reason: string): ApprovalVerdict {
  return { needs_approval: false, state: "active", reason };
}

function afterCard(reason: string): ApprovalVerdict {
  return { needs_approval: true, state: "pending", reason };
}

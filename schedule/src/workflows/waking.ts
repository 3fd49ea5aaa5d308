import { advance, onFailure, resumeWith, type StepRunner, stopped } from "./steps.ts";
import type { Wait, WorkflowEvent, WorkflowInstance } from "./workflow.ts";

const APPROVAL_DECIDED = "approval.decided";
export const HUMAN_TASK_DONE = "human_task.done";

/** After these a card will never be approved. */
const CARD_ENDINGS = new Map([
  ["approval.expired", "审批过期了"],
  ["approval.withdrawn", "审批被撤回"],
]);

type Change = Promise<WorkflowInstance> | undefined;

/** Nothing when the event means nothing to the instance. */
export function applyEvent(runner: StepRunner, instance: WorkflowInstance, event: WorkflowEvent): Change {
  const { type, payload } = event;
  const { waiting } = instance;
  if (stops(instance, event)) return stopped(runner, instance, type);
  switch (waiting?.reason) {
    case "event":
      return type === waiting.event ? resumeWith(runner, instance, payload) : undefined;
    case "approval":
      return applyToApproval(runner, instance, waiting.approval_id, event);
    case "human_task":
      if (type !== HUMAN_TASK_DONE || payload.human_task_id !== waiting.human_task_id) return undefined;
      return resumeWith(runner, instance, payload);
    default:
      return undefined;
  }
}

/** For an instance whose wait has ended, or that a crash left between two steps. */
export function wake(runner: StepRunner, instance: WorkflowInstance, now: string): Promise<WorkflowInstance> {
  const { waiting } = instance;
  if (!waiting || waiting.reason === "retry") return advance(runner, instance);
  if (waiting.reason === "sleep") return resumeWith(runner, instance, { slept_until: now });
  return onFailure(runner, instance, { code: "timeout", message: `等 ${awaitedBy(waiting)} 超时` });
}

/** An event about another record of the subject's type, such as another matter, is not about this instance. */
function stops({ definition, subject }: WorkflowInstance, event: WorkflowEvent): boolean {
  if (!definition.stop_on?.includes(event.type)) return false;
  return event.subject?.type !== subject.type || event.subject.id === subject.id;
}

/** A deferral changes nothing. */
function applyToApproval(
  runner: StepRunner,
  instance: WorkflowInstance,
  card_id: string,
  event: WorkflowEvent,
): Change {
  const { type, subject, payload } = event;
  const refused = (message: string) => onFailure(runner, instance, { code: "not_approved", message });
  const ending = CARD_ENDINGS.get(type);
  if (ending !== undefined) return subject?.id === card_id ? refused(ending) : undefined;
  if (type !== APPROVAL_DECIDED || payload.approval_id !== card_id) return undefined;
  if (payload.action === "approve" || payload.action === "approve_edited") return resumeWith(runner, instance, payload);
  return payload.action === "reject" ? refused("审批被驳回") : undefined;
}

function awaitedBy(waiting: Wait): string {
  if (waiting.reason === "event") return waiting.event;
  return waiting.reason === "approval" ? APPROVAL_DECIDED : HUMAN_TASK_DONE;
}

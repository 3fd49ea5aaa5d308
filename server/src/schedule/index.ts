// What other features may import, besides `feature.ts`.
export { addressedToHolder, withdrawUnanswered } from "./holder-card.ts";
export { POSITION_TASK_PREFIX } from "./tasks/role-gates.ts";
export { isAwaitingApproval } from "./tasks/task-approval.ts";
export { isBackgroundStopped } from "./background-stop.ts";

export { TeamTaskBoard, TeamTaskBoard as default } from "./board.ts";
export type { TaskDraft, TaskUpdate } from "./changes.ts";
export type { TaskView, TeamView } from "./projection.ts";
export {
  TASK_ACTIONS,
  type TaskAction,
  type TaskStatus,
  TeamError,
  type TeamErrorCode,
  TeamId,
  type TeamTask,
  TeamTaskId,
} from "./task.ts";

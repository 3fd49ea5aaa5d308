export { GoalService, GoalService as default } from "./goal-service.ts";
export {
  type BlockedReason,
  type GoalActivation,
  type GoalChange,
  GoalError,
  type GoalErrorCode,
  type GoalPhase,
  type GoalRef,
  type GoalRoundSource,
  type GoalSnapshot,
  type GoalView,
} from "./goal.ts";

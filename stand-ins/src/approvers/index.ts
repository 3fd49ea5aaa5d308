export {
  type ActorBus,
  type ActorDecision,
  ActorPool,
  type ActorPoolOptions,
  type ScheduledDecision,
  type Verdict,
} from "./actor-pool.ts";
export type { ActorPolicy, ActorSpec, LatencyRange } from "./actor-spec.ts";
export { DEFAULT_EDIT_FALLBACK, DEFAULT_EDIT_RULES, type EditRule } from "./edits.ts";

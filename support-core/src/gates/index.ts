export type { AutonomyVerdict, GateId, GateInput, GateOrderContext, GateResult } from "./autonomy-verdict.ts";

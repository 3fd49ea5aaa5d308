// What other features may import, besides `feature.ts`.
export { isStoppedLine } from "./ending/failure-texts.ts";
export { BRIEF_ENTRY } from "./request/matter-history.ts";
export { RUN_ENDS } from "./run-log.ts";

// What other features may import, besides `feature.ts`.
export { draftNeedKnowledgeGap } from "./gaps/knowledge-gaps.ts";
export { waitingOf } from "./waiting-thread.ts";

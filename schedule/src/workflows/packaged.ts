/*
 * One ready-made definition: a three-day sleep, then an approval, then a human task that is
 * reached only if the card is approved.
 */
import type { WorkflowDefinition } from "./workflow.ts";

export const PACKAGED_WORKFLOWS: readonly WorkflowDefinition[] = [
  {
    id: "matter.follow_up",
    version: "1.0.0",
    name: "三天后跟进",
    steps: [
      { id: "wait", kind: "sleep", params: { days: 3 } },
      {
        id: "ask",
        kind: "approval",
        params: { title: "要不要跟进", summary: "三天过去了。批了就给你记一条跟进的待办。" },
      },
      { id: "follow_up", kind: "human_task", params: { title: "跟进" } },
    ],
  },
];

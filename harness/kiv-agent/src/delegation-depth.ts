import { isCount } from "@quorvane-ai/kiv-util-values";
import type { Agent } from "./agent.ts";

/** How many delegations lie between an agent and one that a person started. */
export function delegationDepthOf({ options: { subagentDepth = 0 }, session }: Agent): number {
  if (!isCount(subagentDepth)) throw new TypeError("agent subagentDepth must be a non-negative safe integer");
  return Math.max(session.header.delegationDepth ?? 0, subagentDepth);
}

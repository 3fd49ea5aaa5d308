import { type Agent, agentCarrier, emitContained } from "@quorvane-ai/kiv-agent";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { StopReason, SubagentProvider } from "../provider.ts";

export interface SubagentLifecycle {
  readonly parentId: SessionId;
  readonly childId: SessionId;
}

interface SubagentEvents {
  "subagent/provider-added"(provider: SubagentProvider): unknown;
  "subagent/provider-removed"(name: string): unknown;
  /** A child has accepted its task, or was restored for a further one. */
  "subagent/started"(child: SubagentLifecycle): unknown;
  "subagent/finished"(child: SubagentLifecycle & { readonly stopReason: StopReason }): unknown;
}

declare module "@quorvane-ai/trellon" {
  interface Events extends SubagentEvents {}
}

/** With a parent, only listeners without a scope and those within the parent's hear of it. Failures are logged. */
export type LifecycleEmitter = <Name extends keyof SubagentEvents>(
  name: Name,
  info: Parameters<SubagentEvents[Name]>[0],
  parent?: Agent,
) => void;

export function createLifecycleEmitter(ctx: Context): LifecycleEmitter {
  return (name, info, parent) =>
    emitContained(ctx, [...(parent ? [agentCarrier(parent)] : []), name, info], `subagent: ${name}`);
}

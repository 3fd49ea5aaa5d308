import type { Agent, AgentOptions } from "@quorvane-ai/kiv-agent";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { SessionId, SessionSeq } from "@quorvane-ai/kiv-session";
import type { ToolFilter } from "@quorvane-ai/kiv-tools";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { SubagentError } from "./errors.ts";

export type StopReason = "completed" | "aborted" | "max-tokens" | "refusal" | "error";

/** What a finished child yields. */
export interface SubagentResult {
  readonly output: readonly ContentBlock[];
  readonly stopReason: StopReason;
  readonly structured?: JsonValue;
  readonly diagnostic?: string;
}

export type ChildOptions = Omit<AgentOptions, "subagentDepth">;

export interface StartRequest {
  readonly provider: string;
  readonly parent: Agent;
  readonly label: string;
  readonly prompt: readonly ContentBlock[];
  /** "parent": the child is cataloged, and its parent gets a notice. "caller": only the holder of the run hears of it. */
  readonly delivery: "parent" | "caller";
  /** Cancels the start. With the delivery "caller" it also cancels the run. */
  readonly signal: AbortSignal;
  /** Unique among the parent's children. */
  readonly name?: string | undefined;
  /** By default the parent's working directory. */
  readonly cwd?: string | undefined;
  readonly maxDepth?: number | undefined;
  readonly outputSchema?: JsonObject | undefined;
  readonly agentOptions?: ChildOptions | undefined;
  readonly agentPreset?: string | undefined;
  readonly persona?: string | undefined;
  readonly toolFilter?: ToolFilter | undefined;
}

export interface SubagentRun {
  readonly childId: SessionId;
  /** What the members of the tree call the child: its path, or else its id. */
  readonly address: string;
  /** Never rejects: a run that fails has the stop reason "error". */
  readonly result: Promise<SubagentResult>;
  readonly dispose: () => Promise<void>;
}

/** A run of an outside back end. All calls of `dispose` share one teardown. */
export interface ExternalRun {
  readonly id: SessionId;
  readonly result: Promise<SubagentResult>;
  readonly dispose: () => Promise<void>;
}

/** What a provider decides about a local child. */
export interface LocalCreation {
  /** The last event of the parent's log that the child begins with. Absent: it begins with nothing. */
  readonly seedThrough?: SessionSeq | undefined;
}

/** A back end that creates children. It has `start`, `prepareContinuable`, or both. */
export interface SubagentProvider {
  readonly name: string;
  readonly capabilities: Readonly<Record<"agentPreset" | "agentOptions" | "outputSchema" | "depthLimit", boolean>>;
  readonly inheritsParentContext?: boolean;
  start?(request: StartRequest): Promise<ExternalRun>;
  prepareContinuable?(request: StartRequest): LocalCreation | Promise<LocalCreation>;
}

const CAPABILITY_NEEDED = [
  ["agentOptions", "agentOptions"],
  ["outputSchema", "outputSchema"],
  ["maxDepth", "depthLimit"],
] as const;

export function assertCapabilities(provider: SubagentProvider, request: Partial<StartRequest>): void {
  const { name, capabilities, inheritsParentContext } = provider;
  const refuse = (what: string): never => {
    throw new SubagentError(`subagent provider "${name}" does not support ${what}`, "UNSUPPORTED_CAPABILITY");
  };
  if (request.agentPreset !== undefined && (!capabilities.agentPreset || inheritsParentContext)) {
    refuse("independent agent preset selection");
  }
  for (const [member, capability] of CAPABILITY_NEEDED) {
    if (request[member] !== undefined && !capabilities[capability]) refuse(`the "${capability}" capability`);
  }
}

/** "spawn" starts a child from nothing, "fork" from the turns that its parent has finished. */
export const LOCAL_PROVIDERS: readonly SubagentProvider[] = [
  {
    name: "spawn",
    capabilities: { agentPreset: true, agentOptions: true, outputSchema: true, depthLimit: true },
    prepareContinuable: () => ({}),
  },
  {
    name: "fork",
    capabilities: { agentPreset: false, agentOptions: true, outputSchema: true, depthLimit: true },
    inheritsParentContext: true,
    prepareContinuable: ({ parent }) => ({
      seedThrough: parent.session.snapshotEvents().findLast(({ type }) => type === "turn/end")?.seq,
    }),
  },
];

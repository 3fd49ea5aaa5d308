/*
 * Records how a child was made, and reads that record back. A snapshot is built before it is
 * stored, with the current version on it, and parsing checks a stored one and brings the first
 * version into the present form. The identity projection runs on the same parser but turns its
 * errors into a mark in the state, so a bad descriptor stops a restoration without stopping the
 * fold of the log.
 */
import type { SessionEventOf } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import type { ToolFilter } from "@quorvane-ai/kiv-tools";
import { isCount, isJsonObject, isRecord, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";

/** What a child's log says about how the child was made: enough to make it again. */
export interface SubagentDescriptor {
  readonly version: number;
  readonly mode: "continuable" | "one-shot";
  readonly provider: string;
  readonly label?: string | undefined;
  readonly agentProvider?: string | undefined;
  readonly agentModel?: string | undefined;
  readonly agentReasoningEffort?: string | undefined;
  readonly persona?: string | undefined;
  readonly toolFilter?: ToolFilter | undefined;
}

declare module "@quorvane-ai/kiv-session" {
  interface SessionEvents {
    "subagent/descriptor": SubagentDescriptor;
  }
}

const VERSION = 3;
const TEXT_MEMBERS = ["label", "agentProvider", "agentModel", "agentReasoningEffort", "persona"] as const;

/**
 * Copies the listed members alone, so further properties of the input don't reach the log. Members
 * that are undefined are dropped first, since JSON has no such value: a label of undefined leaves
 * no "label" key at all.
 */
export function snapshotSubagentDescriptor(input: Omit<SubagentDescriptor, "version">): SubagentDescriptor {
  const names = ["mode", "provider", ...TEXT_MEMBERS, "toolFilter"] as const;
  const members = names.filter((name) => input[name] !== undefined).map((name) => [name, input[name]]);
  const snapshot: unknown = snapshotJsonValue({ version: VERSION, ...Object.fromEntries(members) });
  if (snapshot === undefined) throw new Error("subagent descriptor is not losslessly JSON-serializable");
  return snapshot as SubagentDescriptor;
}

/** Checks a stored descriptor. Those of the first version have no mode, and ran once. */
export function parseDescriptor({ data }: SessionEventOf<"subagent/descriptor">): SubagentDescriptor {
  const refuse = (fault: string): never => {
    throw new Error(`persisted subagent descriptor ${fault}`);
  };
  // The first version counts as "one-shot" whatever its mode member holds, so the checks below
  // work on this value and not on the stored one.
  const mode = data.version === 1 ? "one-shot" : data.mode;
  // Versions above 3 are refused, because their members may mean something that this code doesn't
  // know.
  if (data.version > VERSION) refuse(`has the unknown version ${data.version}`);
  if (mode !== "continuable" && mode !== "one-shot") refuse("has an unknown mode");
  if (mode === "continuable" && data.label === undefined) refuse("needs a label");
  for (const name of TEXT_MEMBERS) {
    if (data[name] !== undefined && typeof data[name] !== "string") refuse(`${name} must be a string`);
  }
  // The worked-out mode comes after the stored data and so replaces it. Without a filter the last
  // spread adds nothing, and the result has no "toolFilter" key.
  return { ...data, mode, ...(data.toolFilter !== undefined && { toolFilter: parseToolFilter(data.toolFilter) }) };
}

/**
 * Takes { allow: ["read"] }, and refuses { allow: "read" }, { only: [] } and an empty object. An
 * empty list under a known key passes.
 */
export function parseToolFilter(value: unknown): ToolFilter {
  const subject = "persisted subagent descriptor toolFilter";
  if (!isJsonObject(value)) throw new Error(`${subject} must be an object`);
  for (const [key, names] of Object.entries(value)) {
    if (key !== "allow" && key !== "deny") throw new Error(`${subject} has the unknown key "${key}"`);
    if (!Array.isArray(names) || names.some((name) => typeof name !== "string")) {
      throw new Error(`${subject}.${key} must be an array of strings`);
    }
  }
  if (Object.keys(value).length === 0) throw new Error(`${subject} must declare allow and/or deny`);
  return { ...value };
}

export interface SubagentIdentity extends Pick<SubagentDescriptor, "mode" | "label"> {
  /** Of the descriptor. A fork inherits that of its source. */
  readonly seq: number;
}

export function descriptorIdentity(event: SessionEventOf<"subagent/descriptor">): SubagentIdentity | undefined {
  try {
    const { mode, label } = parseDescriptor(event);
    return { mode, ...(label !== undefined && { label }), seq: event.seq };
  } catch {
    // The session stays readable. Restoring the child tells what is wrong.
    return undefined;
  }
}

/** Empty for a session without a descriptor. */
export interface IdentityState {
  readonly identity?: SubagentIdentity;
  readonly corrupt?: true;
}

export const subagentIdentityProjectionDefinition: ProjectionDefinition<IdentityState, IdentityState> = {
  key: "subagent",
  stateVersion: 1,
  stateSchema: { parse: parseIdentityState },
  init: () => ({}),
  // The latest descriptor in the log decides. In a fork, one of its own therefore replaces the
  // inherited one, and an unreadable one replaces a good identity with the corrupt mark.
  apply(state, event) {
    if (event.type !== "subagent/descriptor") return state;
    const identity = descriptorIdentity(event);
    return identity === undefined ? { corrupt: true } : { identity };
  },
  wire: { view: (state) => state, viewSchema: { parse: parseIdentityState } },
};

function parseIdentityState(value: unknown): IdentityState {
  const isIdentity = (identity: unknown): boolean => isRecord(identity) && isCount(identity.seq);
  // A state without an identity passes, which covers both the empty state and the corrupt one.
  if (isRecord(value) && (value.identity === undefined || isIdentity(value.identity))) return value;
  throw new TypeError("stored subagent identity is malformed");
}

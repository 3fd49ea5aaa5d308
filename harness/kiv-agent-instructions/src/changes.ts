import type { MessageSource, UserMessage } from "@quorvane-ai/kiv-llm";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { Schema } from "@quorvane-ai/plaxen";
import { decodeScopeKey, isGlobalDirectory } from "./scope.ts";

export const INSTRUCTIONS_KIND = "agent-instructions";

/** What an instruction message says of one file. */
export interface InstructionChange {
  readonly action: "set" | "replace" | "remove";
  readonly scope: string;
  /** The display path. */
  readonly path: string;
  /** Of the whole file, also when the message holds only its beginning. */
  readonly digest?: string;
}

/** What a model knows from the instruction messages that it sees. */
export interface VisibleInstructions {
  /** The last change of each file that still applies, by scope. */
  readonly files: ReadonlyMap<string, InstructionChange>;
  /** The source of the newest baseline. */
  readonly baseline: MessageSource | undefined;
}

export function isInstructionMessage({ source }: UserMessage): boolean {
  return source.kind === INSTRUCTIONS_KIND;
}

export function visibleInstructions(messages: readonly UserMessage[]): VisibleInstructions {
  const sources = messages.filter(isInstructionMessage).map(({ source }) => source);
  const files = new Map<string, InstructionChange>();
  for (const change of sources.flatMap(workspaceInstructionChanges)) {
    if (change.action === "remove") files.delete(change.scope);
    else files.set(change.scope, change);
  }
  return { files, baseline: sources.findLast((source) => source["baseline"] === true) };
}

/** A stored message may come from another version of the harness: what is malformed in it is ignored. */
function workspaceInstructionChanges({ changes }: MessageSource): InstructionChange[] {
  return Array.isArray(changes) ? changes.filter(isInstructionChange) : [];
}

function isInstructionChange(value: unknown): value is InstructionChange {
  if (!isRecord(value)) return false;
  const { action, scope, path, digest } = value;
  return (
    (action === "set" || action === "replace" || action === "remove") &&
    typeof scope === "string" &&
    typeof path === "string" &&
    (digest === undefined || typeof digest === "string")
  );
}

export interface InstructedDirectories {
  readonly directories: readonly string[];
}

/** The project directories that instructions ever came from. Unlike the surface, this outlives a compaction. */
export const instructedDirectoriesProjection: ProjectionDefinition<InstructedDirectories> = {
  key: "agent-instructions",
  stateVersion: 1,
  stateSchema: Schema.object({ directories: Schema.array(Schema.string().required()).required() }).required(),
  init: () => ({ directories: [] }),
  apply(state, event) {
    if (event.type !== "user/message" || !isInstructionMessage(event.data)) return state;
    const named = workspaceInstructionChanges(event.data.source)
      .map(({ scope }) => decodeScopeKey(scope).directory)
      .filter((directory) => directory !== "" && !isGlobalDirectory(directory));
    const directories = [...new Set([...state.directories, ...named])];
    return directories.length === state.directories.length ? state : { directories };
  },
};

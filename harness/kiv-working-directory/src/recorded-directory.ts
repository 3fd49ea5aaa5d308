import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";

export interface RecordedDirectory {
  readonly cwd?: string | null | undefined;
}

/** The directory that a session is in: the one it was made with, until it moves. Clients see its path, or null. */
export const recordedDirectoryProjection: ProjectionDefinition<RecordedDirectory, string | null> = {
  key: "workingDirectory",
  stateVersion: 1,
  stateSchema: Schema.object({ cwd: Schema.string() }).required(),
  init: ({ cwd }) => (cwd === undefined ? {} : { cwd }),
  apply: (state, event) => (event.type === "working-directory/change" ? { cwd: event.data.cwd } : state),
  wire: {
    view: ({ cwd }) => cwd ?? null,
    viewSchema: { parse: parsePath },
  },
};

function parsePath(value: unknown): string | null {
  if (typeof value === "string" || value === null) return value;
  throw new TypeError("the path of a working directory is a text or null");
}

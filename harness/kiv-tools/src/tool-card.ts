import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";

export interface FileLocation {
  readonly path: string;
  /** Counts from 1. */
  readonly line?: number;
}

export interface FileDiff {
  readonly path: string;
  /** Null for a new file. */
  readonly oldText: string | null;
  readonly newText: string;
}

interface GenericCard {
  readonly card: "generic";
  readonly title?: string;
  readonly kind?: "execute" | "read" | "edit" | "search";
  readonly rawInput?: JsonValue;
  readonly content?: readonly ContentBlock[];
  readonly locations?: readonly FileLocation[];
}

interface DiffCard {
  readonly card: "diff";
  readonly title?: string;
  readonly diffs: readonly FileDiff[];
  readonly locations?: readonly FileLocation[];
}

/** How clients show a call before it has a result. */
export type ToolCallCard =
  | GenericCard
  | DiffCard
  | { readonly card: "terminal"; readonly title: string; readonly description?: string; readonly cwd?: string };

/** How clients show what a call came to. */
export type ToolResultCard =
  | GenericCard
  | DiffCard
  | {
      readonly card: "terminal";
      readonly output: string;
      readonly exitCode?: number | null;
      readonly signal?: string | null;
    }
  | ({ readonly card: "search"; readonly truncated: boolean; readonly total: number } & (
      | { readonly shape: "matches"; readonly files: readonly JsonObject[] }
      | { readonly shape: "paths"; readonly paths: readonly string[] }
    ))
  | ({ readonly card: "web"; readonly title?: string; readonly truncated: boolean } & (
      | { readonly kind: "search"; readonly sources: readonly JsonObject[]; readonly answer?: string }
      | { readonly kind: "fetch"; readonly url: string; readonly statusCode: number }
    ));

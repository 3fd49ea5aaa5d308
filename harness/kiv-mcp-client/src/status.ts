export interface ClosureResult {
  /** Nothing of the connection is left running. */
  readonly closeConfirmed: boolean;
  readonly cleanupError?: string;
}

export type McpStatus =
  /** `lastError` says what became of the attempt or connection before. */
  | { readonly state: "connecting"; readonly attempt: number; readonly lastError?: string }
  | { readonly state: "connected"; readonly toolCount: number }
  | {
      readonly state: "failed";
      readonly reason: "credential" | "connection" | "unclosed-generation";
      readonly lastError: string;
    }
  | { readonly state: "closed"; readonly result: ClosureResult };

export function isCleanClosure({ closeConfirmed, cleanupError }: ClosureResult): boolean {
  return closeConfirmed && cleanupError === undefined;
}

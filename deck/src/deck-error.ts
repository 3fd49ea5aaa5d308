export type DeckErrorCode =
  /** A component that is not registered, or a block id that no view has. */
  | "UNKNOWN_COMPONENT"
  | "UNKNOWN_QUERY"
  | "UNKNOWN_TILE"
  /** A query's answer does not fit what is to show it: a fault of the tables, not of the caller. */
  | "PAYLOAD_INVALID"
  | "TOO_MANY_TILES";

export class DeckError extends Error {
  override readonly name = "DeckError";
  readonly code: DeckErrorCode;
  readonly details: Record<string, unknown> | undefined;

  constructor(code: DeckErrorCode, message: string, details?: Record<string, unknown>) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

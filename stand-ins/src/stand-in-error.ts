/** A refusal by a stand-in. Its message is shown to people as it stands. */
export class StandInError extends Error {
  override readonly name = "StandInError";
  readonly code: "invalid_input" | "not_found" | "forbidden" | "conflict";
  readonly details: Record<string, unknown> | undefined;

  constructor(code: StandInError["code"], message: string, details?: Record<string, unknown>) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

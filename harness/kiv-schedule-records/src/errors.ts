export type ScheduleInputCode =
  | "invalid_prompt"
  | "invalid_rule"
  | "invalid_time_zone"
  | "frequency_too_high"
  | "time_out_of_range"
  | "not_future"
  | "subagent_session";

/** Something that the caller can put right. Its code and message are shown to people and models as they are. */
export class ScheduleInputError extends Error {
  override readonly name = "ScheduleInputError";
  readonly code: ScheduleInputCode;

  constructor(code: ScheduleInputCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** A stored record, or a dispatch against it, breaks an invariant. It is never the user's fault. */
export class ScheduleLogError extends Error {
  override readonly name = "ScheduleLogError";
  readonly code = "corrupt_schedule_log";
}

export function invalidRule(message: string): ScheduleInputError {
  return new ScheduleInputError("invalid_rule", message);
}

/** Runs a check of input on a value that was stored, where a failure means damage. */
export function readStored<T>(label: string, read: () => T): T {
  try {
    return read();
  } catch (cause) {
    if (!(cause instanceof ScheduleInputError)) throw cause;
    throw new ScheduleLogError(`invalid ${label}: ${cause.message}`, { cause });
  }
}

import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SessionEvent, SessionHeader, SessionId } from "@quorvane-ai/kiv-session";

/** A stored session that a one-shot run can't resume. */
export class SessionAdoptionError extends HarnessError {
  constructor(message: string) {
    super(message, "SESSION_NOT_ADOPTABLE");
  }
}

/** The agent preset that a stored session is under at its end. */
export function currentPreset(
  header: SessionHeader,
  events: readonly SessionEvent[],
  sessionId: SessionId,
): string | undefined {
  let preset = header.agentPreset;
  for (const event of events) {
    if (event.type !== "agent-preset/selected") continue;
    const selected: unknown = event.data.agentPreset;
    if (typeof selected !== "string" || selected === "") {
      throw new SessionAdoptionError(
        `session "${sessionId}" records a malformed agent-preset/selected event and cannot be adopted`,
      );
    }
    preset = selected;
  }
  return preset;
}

/** Throws unless a one-shot run in the directory can resume the stored session. */
export function assertAdoptable(
  header: SessionHeader,
  events: readonly SessionEvent[],
  sessionId: SessionId,
  cwd: string,
): void {
  const refuse = (reason: string): never => {
    throw new SessionAdoptionError(`session "${sessionId}" ${reason}`);
  };
  const preset = currentPreset(header, events, sessionId);
  if (preset !== undefined) refuse(`runs under agent preset "${preset}", which the one-shot runner does not compose`);
  if (header.origin === "subagent") refuse("is a subagent session and cannot be driven directly");
  if (header.cwd === undefined) refuse("recorded no working directory, so it cannot be adopted");
  if (header.cwd !== cwd) refuse(`was recorded in "${header.cwd}", not "${cwd}"`);
}

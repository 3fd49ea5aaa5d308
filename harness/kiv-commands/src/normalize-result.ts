/*
 * Checks at run time what a handler returned, whose declared type proves nothing, and rebuilds it
 * as a frozen object with the known fields alone. A value that breaks the rules becomes a
 * TypeError that names the command.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import type { CommandResult } from "./command.ts";

/** What a plugin's handler returned, as a result that may go into the log. */
export function normalizeResult(command: string, value: unknown): CommandResult {
  const fault = (problem: string): TypeError => new TypeError(`command "${command}" ${problem}`);
  if (!isRecord(value) || !("kind" in value)) throw fault("handler must return a CommandResult");
  const { kind, text, sourceEventSeq } = value;
  if (kind === "error") {
    if (typeof text !== "string" || text.trim() === "") throw fault("error text must be a non-empty string");
    return Object.freeze({ kind, text });
  }
  if (kind !== "success") throw fault(`returned unknown result kind "${String(kind)}"`);
  if (text !== undefined && typeof text !== "string") throw fault("success text must be a string when supplied");
  if (sourceEventSeq !== undefined && !isSeq(sourceEventSeq)) {
    throw fault("success sourceEventSeq must be a non-negative safe integer when supplied");
  }
  // A field that the handler left undefined gets no key at all, since spreading false adds
  // nothing.
  return Object.freeze({
    kind,
    ...(text !== undefined && { text }),
    ...(sourceEventSeq !== undefined && { sourceEventSeq }),
  });
}

function isSeq(value: unknown): value is SessionSeq {
  // Since -0 === 0 holds, it takes Object.is to turn -0 away.
  return isCount(value) && !Object.is(value, -0);
}

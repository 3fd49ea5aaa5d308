import type { JsonObject } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";

export type ScheduleErrorCode = "invalid_input" | "not_found" | "conflict" | "not_implemented";

/** Its message is shown to people, and its code is that of the API. */
export class ScheduleError extends HarnessError {
  declare readonly code: ScheduleErrorCode;
  readonly details: JsonObject | undefined;

  constructor(code: ScheduleErrorCode, message: string, details?: JsonObject) {
    super(message, code);
    this.details = details;
  }
}

export function invalid(message: string, details?: JsonObject): ScheduleError {
  return new ScheduleError("invalid_input", message, details);
}

/** `label` says what was looked for, such as "流程定义". */
export function notFound(label: string, id: string): ScheduleError {
  return new ScheduleError("not_found", `没有这个${label}：${id}`, { id });
}

export type Failure = { code: string; message: string };

/** Of anything that was thrown. */
export function failureOf(thrown: unknown): Failure {
  const { code, message } = isRecord(thrown) ? thrown : ({} as Partial<Failure>);
  return {
    code: typeof code === "string" ? code : "internal",
    message: typeof message === "string" && message !== "" ? message : String(thrown),
  };
}

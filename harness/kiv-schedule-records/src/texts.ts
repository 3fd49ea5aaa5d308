/*
 * Trims a title or prompt and refuses what is left empty or was no string, under the same code for
 * both.
 */
import { ScheduleInputError } from "./errors.ts";
import { MAX_TITLE_LENGTH } from "./record.ts";

export const REQUIRED_TITLE_MESSAGE = "title is required and must be non-empty after trimming.";

export function scheduleTitle(title: unknown): string {
  const trimmed = typeof title === "string" ? title.trim() : "";
  if (trimmed === "") throw new ScheduleInputError("invalid_prompt", REQUIRED_TITLE_MESSAGE);
  // `length` counts UTF-16 units, so an emoji can take two or more of the 120.
  if (trimmed.length > MAX_TITLE_LENGTH) {
    throw new ScheduleInputError("invalid_prompt", `title must be at most ${MAX_TITLE_LENGTH} characters.`);
  }
  return trimmed;
}

export function schedulePrompt(prompt: unknown): string {
  const trimmed = typeof prompt === "string" ? prompt.trim() : "";
  if (trimmed === "") throw new ScheduleInputError("invalid_prompt", "prompt must be non-empty after trimming.");
  return trimmed;
}

/*
 * Describes the plugin's setting and checks what the schema leaves open. The schema fills in 3, 5
 * and 8 when nothing is given; `validateThresholds` then refuses unusable lists.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

export const Config = Schema.object({
  thresholds: Schema.array(Schema.number().required())
    .default([3, 5, 8])
    .description("After how many identical calls in a row a model is reminded."),
}).default({});

export type ReminderConfig = Resolved<typeof Config>;

/**
 * Returns a sorted copy and leaves the input as it was: [10, 3] gives [3, 10]. A threshold of 1 is
 * refused, since a first call repeats nothing.
 */
export function validateThresholds(values: readonly number[]): number[] {
  if (values.length === 0) throw new TypeError("repeat-tool-reminder: `thresholds` must not be empty");
  const invalid = values.find((value) => !Number.isInteger(value) || value < 2);
  if (invalid !== undefined) {
    throw new TypeError(`repeat-tool-reminder: invalid threshold ${invalid} — every threshold must be an integer >= 2`);
  }
  if (new Set(values).size < values.length) {
    throw new TypeError("repeat-tool-reminder: `thresholds` must not contain duplicates");
  }
  return values.toSorted((a, b) => a - b);
}

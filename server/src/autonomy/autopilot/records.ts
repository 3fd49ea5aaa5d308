/*
 * Stores the autopilot records of a brand in one JSON file, checked by a zod schema, with at most
 * one record put for each pair of assignment and scope. A put replaces the whole record, so
 * callers who want to keep a field must spread the old one.
 */
import type { JsonFileForm, JsonFile } from "@plenvaro/core";
import { z } from "zod";

const AutopilotRecord = z.object({
  assignment_id: z.string(),
  scope_id: z.string(),
  on: z.object({ since: z.string(), by: z.string() }).optional(),
  off_at: z.string().optional(),
  /** The question that was asked since it was last turned off. */
  question_card_id: z.string().optional(),
});
const AutopilotFile = z.object({ version: z.literal(1), records: z.array(AutopilotRecord) });

export type AutopilotRecord = z.output<typeof AutopilotRecord>;
type AutopilotFile = z.output<typeof AutopilotFile>;

/** A damaged file reads as everything off. */
export const AUTOPILOT_FORM: JsonFileForm<AutopilotFile> = {
  initial: { version: 1, records: [] },
  // One malformed record, or a version other than 1, makes the parse of the whole file throw.
  parse: (json) => AutopilotFile.parse(json),
};

export function autopilotRecordsIn(file: JsonFile<AutopilotFile>) {
  const find = (assignment_id: string, scope_id: string) =>
    file.read().records.find((record) => record.assignment_id === assignment_id && record.scope_id === scope_id);
  return {
    // A pair that was never stored gives a bare record, which reads as off and never asked. It
    // isn't written until someone puts it.
    get: (assignment_id: string, scope_id: string): AutopilotRecord =>
      find(assignment_id, scope_id) ?? { assignment_id, scope_id },
    put(record: AutopilotRecord): void {
      const old = find(record.assignment_id, record.scope_id);
      // The old record is left out by object identity, so both reads must hand back the same
      // objects. For a new pair old is undefined, nothing is filtered out, and the record is
      // simply added.
      file.write({ version: 1, records: [...file.read().records.filter((other) => other !== old), record] });
    },
  };
}

import { textOf } from "../lenient.ts";

const wordsOf = (list: string): ReadonlySet<string> => new Set(list.split(" "));

const READING_VERBS = wordsOf(
  "get list read search query find fetch lookup view show describe preview count grep glob",
);
const WRITING_VERBS = wordsOf(
  "add apply build cancel create delete draft edit import mark note post propose publish record remove request run save send set stage submit update write",
);
/** Tools that only read, and whose names hold no verb that says so. */
const READING_TOOLS = wordsOf("work_overview my_pending_cards recent_sent matter_progress plenvaro_help skill");

/** Judges by the name, with or without a namespace. A tool whose name says nothing counts as one that writes. */
export function isReadOnlyToolName(name: string): boolean {
  const bare = textOf(name).toLowerCase().split(/\.|__/).at(-1) ?? "";
  // The first verb decides: "get_draft" reads, "mark_read" writes.
  const verb = bare.split(/[_-]/).find((word) => READING_VERBS.has(word) || WRITING_VERBS.has(word));
  return verb === undefined ? READING_TOOLS.has(bare) : READING_VERBS.has(verb);
}

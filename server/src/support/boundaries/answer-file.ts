/*
 * Defines how the merchant's answers are kept as JSON: an empty list to start with, and a parser
 * that rebuilds each policy field by field. Optional ids are left out unless they are strings.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { JsonFileForm } from "@plenvaro/core";
import type { AnsweredPolicy } from "@plenvaro/support-core/packs";

/** One answer a boundary. */
export interface AnswerFile {
  version: 1;
  policies: readonly AnsweredPolicy[];
}

export const ANSWERS: JsonFileForm<AnswerFile> = {
  initial: { version: 1, policies: [] },
  parse(json) {
    const { version, policies } = recordOf(json);
    // Throwing matters, since an unreadable file taken for an empty one would lose its answers at
    // the next write, which puts back the whole list.
    if (version !== 1 || !Array.isArray(policies)) throw new Error("The file holds no answers to boundaries.");
    return { version: 1, policies: recordsOf(policies).map(policyIn) };
  },
};

function policyIn({ option_id, approval_item_id, value, ...policy }: Record<string, unknown>): AnsweredPolicy {
  const [boundary_id, statement] = [textOf(policy.boundary_id), textOf(policy.statement)];
  // One bad entry fails the whole file.
  if (boundary_id === "" || statement === "") throw new Error("An answer names no boundary, or says nothing.");
  return {
    boundary_id,
    ...(typeof option_id === "string" && { option_id }),
    value: recordOf(value),
    statement,
    answered_by: textOf(policy.answered_by),
    answered_at: textOf(policy.answered_at),
    source: textOf(policy.source),
    ...(typeof approval_item_id === "string" && { approval_item_id }),
  };
}

import { RoleSchemaError } from "../role-error.ts";
import { badBrowserScope } from "./browser-scope.ts";
import type { RoleDefinition } from "./role-definition.ts";
import { ROLE_SCHEMA } from "./role-schema.ts";
import { validate } from "./validate.ts";

type Problem = [field: string, message: string];

/** Checks a parsed role document. `source` names it in the error. */
export function roleFromDocument(document: unknown, source = "<object>"): RoleDefinition {
  const role = validate(document, ROLE_SCHEMA, source, "role") as RoleDefinition;
  const [problem] = problemsOf(role);
  if (problem) throw new RoleSchemaError(source, ...problem);
  return role;
}

/** What a schema can't say: how the fields of a role have to agree. */
function* problemsOf(role: RoleDefinition): Generator<Problem> {
  for (const [index, entry] of role.browser_scope.entries()) {
    const message = badBrowserScope(entry);
    if (message !== undefined) yield [`browser_scope[${index}]`, message];
  }
  yield* duplicates("actions", role.actions, "id", "action");
  yield* duplicates("grounding", role.grounding, "name", "grounding");
  yield* duplicates("skills", role.skills, "name", "skill");
  yield* duplicates("quick_prompts", role.quick_prompts, "id", "quick prompt");
  yield* duplicates("task_examples", role.task_examples, "id", "task example");
  for (const [index, { change_kind, draft_channel }] of role.actions.entries()) {
    if ((change_kind === undefined) === (draft_channel === undefined)) {
      yield [`actions[${index}]`, "must name either a change_kind or a draft_channel"];
    }
  }
  for (const [id, { initial, ceiling }] of Object.entries(role.automation)) {
    if (!role.actions.some((action) => action.id === id)) yield [`automation.${id}`, "names no action of the role"];
    // The names of the levels sort as the levels do.
    if (initial > ceiling) yield [`automation.${id}.initial`, `is above the ceiling ${ceiling}`];
  }
}

function* duplicates<Key extends string>(
  list: string,
  rows: readonly Record<Key, string>[],
  key: Key,
  noun: string,
): Generator<Problem> {
  const seen = new Set<string>();
  for (const [index, { [key]: value }] of rows.entries()) {
    if (seen.has(value)) yield [`${list}[${index}].${key}`, `duplicate ${noun}: ${value}`];
    seen.add(value);
  }
}

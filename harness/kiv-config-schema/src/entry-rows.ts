/*
 * Describes an entry row as JSON Schema, and checks rows and patches that have to be readable
 * without evaluation. Patches may insert whole lists of entries, so the check of an include goes
 * through its patches to the rows that they insert, and both share the rules for the fixed
 * members. The first violation throws a TypeError.
 */
import { type EntryRow, isJsExpr } from "@quorvane-ai/trellon-plugin-loader";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import type { JsonSchema } from "./json-schema.ts";
import { LOADER_EXPRESSION_REF } from "./loader-expression.ts";

/** The members of an entry row. That of `config` is for the row's plugin to say. */
export function metadata(): Record<string, JsonSchema> {
  // Each call builds a new record, so a caller can replace `config`, which accepts anything here,
  // without touching another's copy.
  return {
    id: {
      type: "string",
      description: "Entry id. Loader generates an id when an entry omits it; patches use the configured id.",
    },
    name: {
      type: "string",
      description: "Plugin module specifier. Inserted relative plugin paths are anchored beside their patch file.",
    },
    config: {},
    group: {
      type: ["boolean", "null"],
      description:
        "Allows patch indexing and insertion into an entry-list config; does not select the plugin implementation.",
    },
    disabled: {
      anyOf: [{ type: ["boolean", "null"] }, LOADER_EXPRESSION_REF],
      description:
        "Boolean or !!js expression. The Loader coerces other truthy values as disabled; this schema rejects them.",
    },
    inject: { anyOf: [{ type: "array", items: { type: "string" } }, { type: "object" }, { type: "null" }] },
    intercept: { type: ["object", "null"] },
    isolate: { type: ["object", "null"], additionalProperties: { anyOf: [{ const: true }, { type: "string" }] } },
  };
}

/** Refuses a row or patch whose fixed members would have to be evaluated first. */
export function validateMetadata({ id, name, group }: Readonly<Record<string, unknown>>): void {
  // Null is refused for `id` and `name`, since only a missing member is excused. `group` may be
  // null too.
  if (id !== undefined && typeof id !== "string") throw new TypeError("id must be a literal string");
  if (name !== undefined && typeof name !== "string") throw new TypeError("name must be a literal string");
  if (group != null && typeof group !== "boolean") throw new TypeError("group must be a literal boolean or null");
}

/** Checks the patches in the configuration of an include, which are read as they are written. */
export function includePatches<Value>(value: Value): Value {
  if (value == null) return value;
  if (!Array.isArray(value)) {
    throw new TypeError("include patches must be a literal patch list; config expressions are not evaluated");
  }
  for (const patch of value as unknown[]) {
    // An expression is itself a mapping, with the member `__jsExpr`, so being a plain record isn't
    // enough.
    if (!isPlainRecord(patch) || isJsExpr(patch)) {
      throw new TypeError("include patches must be literal mappings; config expressions are not evaluated");
    }
    validateMetadata(patch);
    // Only an absent `insert` is skipped. With `insert: null` the patch fails, because null is no
    // list.
    if (patch.insert !== undefined) assertEntryList(patch.insert);
  }
  return value;
}

export function assertEntryList(value: unknown): asserts value is EntryRow[] {
  if (!Array.isArray(value)) throw new TypeError("an entry list must be a literal list");
  for (const row of value as unknown[]) {
    if (!isPlainRecord(row) || isJsExpr(row)) throw new TypeError("entries must be literal mappings");
    // This looks at the row's own members only. A list nested in its `config` needs a call of its
    // own.
    validateMetadata(row);
  }
}

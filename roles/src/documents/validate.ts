/*
 * Runs a schema over a document and reports a failure as a `RoleSchemaError` with a readable field
 * path. `validate` first resolves the value, then searches the result for undeclared keys, and
 * drops absent members last. `duplicates` stands apart: callers run it on the validated lists.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";
import { RoleSchemaError } from "../role-error.ts";

export type DocumentKind = "role" | "position";
/**
 * The order matters: callers spread the pair into the `RoleSchemaError` constructor after the
 * source.
 */
export type Problem = [field: string, message: string];

type Path = readonly PropertyKey[];

/**
 * A copy of a document with its defaults filled in and without absent members. A key that the schema doesn't declare is
 * refused: a misspelt limit would otherwise be no limit.
 */
export function validate(value: unknown, schema: SchemaNode, source: string, kind: DocumentKind): unknown {
  const resolved = resolve(value, schema, source);
  const unknown = collectUnknownKeys(resolved, schema);
  const [first] = unknown;
  if (first !== undefined) {
    throw new RoleSchemaError(source, first, `unknown field in ${kind} (declared fields only): ${unknown.join(", ")}`);
  }
  return withoutAbsent(resolved);
}

export function resolve(value: unknown, schema: SchemaNode, source: string): unknown {
  try {
    // A schema writes what it adapts into its input.
    return schema(structuredClone(value));
  } catch (error) {
    // Other errors don't speak about the document, so they pass through unchanged.
    if (!Schema.ValidationError.is(error)) throw error;
    // The path is given as the field, so a leading "$.name " is cut from the message.
    throw new RoleSchemaError(source, fieldOf(error.options.path ?? []), error.message.replace(/^\$\S*\s+/, ""));
  }
}

/** The paths of the keys that the schema doesn't declare. */
export function collectUnknownKeys(value: unknown, schema: SchemaNode | undefined, path: Path = []): string[] {
  if (!schema || value === undefined || value === null) return [];
  if (schema.type === "transform") return collectUnknownKeys(value, schema.inner, path);
  if (schema.type === "union") {
    // The first member that accepts the value decides which keys are declared. A persona object
    // fails the string member and is walked against the object one, so a key `eng` comes out as
    // "persona.eng".
    const branch = schema.list?.find((member) => accepts(member, value));
    return collectUnknownKeys(value, branch, path);
  }
  if (schema.type === "array" && Array.isArray(value)) {
    return value.flatMap((item, index) => collectUnknownKeys(item, schema.inner, [...path, index]));
  }
  if (!isRecord(value) || (schema.type !== "object" && schema.type !== "dict")) return [];
  const fields = schema.dict ?? {};
  return Object.entries(value).flatMap(([key, member]) => {
    // The keys of a dict are free, such as the action ids in `automation`; just their values are
    // walked.
    if (schema.type === "dict") return collectUnknownKeys(member, schema.inner, [...path, key]);
    return Object.hasOwn(fields, key)
      ? collectUnknownKeys(member, fields[key], [...path, key])
      : fieldOf([...path, key]);
  });
}

function accepts(schema: SchemaNode, value: unknown): boolean {
  try {
    // Works on a clone, because a trial must not alter the value being walked.
    schema(structuredClone(value));
    return true;
  } catch (error) {
    if (Schema.ValidationError.is(error)) return false;
    throw error;
  }
}

/**
 * `["actions", 0, "id"]` becomes "actions[0].id".
 */
function fieldOf(path: Path): string {
  return path
    .map((segment, index) =>
      typeof segment === "number" ? `[${segment}]` : `${index > 0 ? "." : ""}${String(segment)}`,
    )
    .join("");
}

/**
 * Null counts as absent in an object, so later code can test for undefined alone. Items of an
 * array keep their places, null ones too.
 */
export function withoutAbsent(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutAbsent);
  if (!isRecord(value)) return value;
  const present = Object.entries(value).filter(([, member]) => member !== undefined && member !== null);
  return Object.fromEntries(present.map(([key, member]) => [key, withoutAbsent(member)]));
}

/** The rows of a list that repeat an earlier row's key. */
export function* duplicates<Key extends string>(
  list: string,
  rows: readonly Record<Key, string>[],
  key: Key,
  noun: string,
): Generator<Problem> {
  // For the ids a, b, a, the row at index 2 is reported.
  const seen = new Set<string>();
  for (const [index, { [key]: value }] of rows.entries()) {
    if (seen.has(value)) yield [`${list}[${index}].${key}`, `duplicate ${noun}: ${value}`];
    seen.add(value);
  }
}

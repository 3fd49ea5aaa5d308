/*
 * Widens a schema so that a config file may hold a loader expression in place of a value. The two
 * functions call each other down the schema: one adds the alternative at a value's place, the
 * other decides which members are such places. The result refers to a definition by name, so the
 * document that takes it up must hold `loaderExpression` under its `$defs`.
 */
import type { JsonSchema, JsonSchemaObject } from "./json-schema.ts";

/** What the loader reads from a value that a config file tags `!!js`. */
export const LOADER_EXPRESSION_SCHEMA: JsonSchemaObject = {
  description: "Code that the loader evaluates, written in YAML as a text with the tag !!js.",
  type: "object",
  properties: { __jsExpr: { type: "string" } },
  required: ["__jsExpr"],
};

export const LOADER_EXPRESSION_REF: JsonSchemaObject = { $ref: "#/$defs/loaderExpression" };

const ANNOTATIONS = ["title", "description", "default", "$comment", "x-trellon"];

/** The schema with an expression accepted wherever a value of the configuration stands. */
export function expressions(schema: JsonSchema, valuePosition = true, enabled = true): JsonSchema {
  // Members are widened even where this schema itself is no value position, such as a choice of an
  // `anyOf`.
  const inner = typeof schema === "boolean" ? schema : withinMembers(schema, enabled);
  if (!valuePosition || !enabled) return inner;
  if (typeof inner === "boolean") return { anyOf: [inner, LOADER_EXPRESSION_REF] };
  const members = Object.entries(inner);
  const annotations = members.filter(([keyword]) => ANNOTATIONS.includes(keyword));
  const rules = members.filter(([keyword]) => !ANNOTATIONS.includes(keyword));
  // Annotations stay outside the choice, where they describe the value as a whole. `{ description:
  // "d", type: "string" }` becomes `{ description: "d", anyOf: [{ type: "string" }, reference] }`.
  return { ...Object.fromEntries(annotations), anyOf: [Object.fromEntries(rules), LOADER_EXPRESSION_REF] };
}

function withinMembers(schema: JsonSchemaObject, enabled: boolean): JsonSchemaObject {
  const { properties, items, additionalProperties, prefixItems, anyOf, propertyNames, not } = schema;
  const value = (member: JsonSchema): JsonSchema => expressions(member, true, enabled);
  // The original is spread first, so that the widened members replace theirs.
  return {
    ...schema,
    ...(properties && { properties: mapMembers(properties, value) }),
    ...(items !== undefined && { items: items && value(items) }),
    ...(additionalProperties !== undefined && {
      additionalProperties: additionalProperties && value(additionalProperties),
    }),
    ...(prefixItems && { prefixItems: prefixItems.map(value) }),
    ...(anyOf && { anyOf: anyOf.map((member) => expressions(member, false, enabled)) }),
    // A key is no value, and what must not match must not be widened.
    ...(propertyNames !== undefined && { propertyNames: expressions(propertyNames, false, false) }),
    ...(not !== undefined && { not: expressions(not, false, false) }),
  };
}

function mapMembers(
  members: Record<string, JsonSchema>,
  change: (schema: JsonSchema) => JsonSchema,
): Record<string, JsonSchema> {
  return Object.fromEntries(Object.entries(members).map(([name, schema]) => [name, change(schema)]));
}

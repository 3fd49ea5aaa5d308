/*
 * Puts a node's description, default and role in front of its translated schema.
 */
import type { SchemaNode } from "@quorvane-ai/plaxen";
import type { JsonSchema } from "./json-schema.ts";
import { jsonValue } from "./json-value.ts";

/** The schema with what the node tells people and editors. */
export function annotated(schema: JsonSchema, { meta }: SchemaNode): JsonSchema {
  // A boolean schema has no members, so its annotations are dropped.
  if (typeof schema === "boolean") return schema;
  const { description, role, volatile } = meta;
  const text = typeof description === "object" ? description[""] : description;
  // A secret's default stays out of the schema.
  const isShown = meta.default !== undefined && role !== "secret";
  // The schema is spread last, so its own keywords win over these.
  return {
    ...(text && { description: text }),
    ...(isShown && { default: jsonValue(meta.default, true) }),
    ...((role || volatile) && { "x-trellon": { ...(role && { role }), ...(volatile && { volatile }) } }),
    ...schema,
  };
}

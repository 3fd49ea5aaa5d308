import type { JsonSchema } from "./json-schema.ts";

/** The schema with null accepted or refused; for every other value it stays the same. */
export function nullable(core: JsonSchema, accepts: boolean): JsonSchema {
  if (core === true) return accepts ? true : { not: { type: "null" } };
  if (core === false) return accepts ? { type: "null" } : false;
  if (core.type === undefined)
    return accepts ? { anyOf: [core, { type: "null" }] } : { ...core, not: { type: "null" } };

  const types = [core.type].flat();
  const [first, ...rest] = accepts ? new Set([...types, "null" as const]) : types.filter((type) => type !== "null");
  if (first === undefined) return false;
  return { ...core, type: rest.length === 0 ? first : [first, ...rest] };
}

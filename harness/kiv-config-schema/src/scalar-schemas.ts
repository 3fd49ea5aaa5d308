/*
 * Turns number, string and instance nodes into JSON Schema fragments, where `false` stands for a
 * node that no value fits. What the number and string fragments can't express goes to `limit`, so
 * that a difference between node and fragment is on record.
 */
import type { SchemaNode } from "@quorvane-ai/plaxen";
import type { JsonSchema, JsonType } from "./json-schema.ts";
import type { PatternCheck } from "./pattern-check.ts";

/** Notes what the JSON Schema leaves out. */
export type Limit = (limitation: string) => void;

export function numberSchema({ meta }: SchemaNode, limit: Limit): JsonSchema {
  const { min, max, step } = meta;
  const size = Math.abs(step ?? 0);
  // A remainder by 0 is NaN, so a node without a step isn't counted. `multipleOf` counts from 0,
  // hence the minimum must be a multiple too: 2 with steps of 2 qualifies, 1 with steps of 2
  // doesn't.
  const isCounted = Number.isInteger(size) && (min ?? 0) % size === 0;
  if (size !== 0 && !isCounted) limit(`steps of ${size} from ${min ?? 0} are not checked`);
  return {
    type: isCounted ? "integer" : "number",
    ...(isCounted && size !== 1 && { multipleOf: size }),
    ...(Number.isFinite(min) && { minimum: min }),
    ...(Number.isFinite(max) && { maximum: max }),
  };
}

export function stringSchema({ meta }: SchemaNode, isPortable: PatternCheck, limit: Limit): JsonSchema {
  const { max = Infinity, pattern } = meta;
  // Lengths are whole, so a minimum of 1.2 becomes 2 here, and a maximum of 2.8 becomes 2 below.
  const min = Math.max(0, Math.ceil(meta.min ?? 0));
  if (max < min) return false;
  const hasPattern = pattern !== undefined && isPortable(pattern.source, pattern.flags);
  if (pattern !== undefined && !hasPattern) limit(`the pattern /${pattern.source}/${pattern.flags} is not checked`);
  // Validators count whole characters, and configurations the units that they are made of.
  if (min > 1 || Number.isFinite(max)) limit("some characters, such as emoji, count for two in the length");
  return {
    type: "string",
    ...(min > 0 && { minLength: min }),
    ...(Number.isFinite(max) && { maxLength: Math.floor(max) }),
    ...(hasPattern && { pattern: pattern.source }),
  };
}

const SAMPLES: readonly (readonly [JsonType, unknown])[] = [
  ["object", {}],
  ["array", []],
  ["string", ""],
  ["number", 0],
  ["boolean", true],
];

/** JSON values have few classes, and all values of a type the same. */
export function instanceSchema(node: SchemaNode, accepts: (node: SchemaNode, value: unknown) => boolean): JsonSchema {
  const types = SAMPLES.filter(([, sample]) => accepts(node, sample)).map(([type]) => type);
  // When no sample fits, this is `false`, the schema that refuses everything.
  return types.length > 0 && { type: types };
}

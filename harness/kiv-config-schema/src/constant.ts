import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import type { JsonSchema } from "./json-schema.ts";

/** What every record inherits. Validators may take these members for present. */
const INHERITED = [
  "constructor",
  "__defineGetter__",
  "__defineSetter__",
  "hasOwnProperty",
  "__lookupGetter__",
  "__lookupSetter__",
  "isPrototypeOf",
  "propertyIsEnumerable",
  "toString",
  "valueOf",
  "__proto__",
  "toLocaleString",
];
const INHERITED_PATTERN = `^(?:${INHERITED.join("|")})$`;

/**
 * The schema that accepts a JSON value and its equals: members that are null may be left out, and others added.
 * `objectComparison` is called for each record, whose inherited names are not compared.
 */
export function constant(value: unknown, objectComparison: () => void): JsonSchema {
  if (Array.isArray(value)) {
    const items = value.map((item) => constant(item, objectComparison));
    const size = { minItems: items.length, maxItems: items.length };
    return { type: "array", ...size, items: false, ...(items.length > 0 && { prefixItems: items }) };
  }
  if (!isPlainRecord(value)) return { const: value };
  objectComparison();
  const members = Object.entries(value);
  const required = members
    .filter(([name, member]) => member != null && !INHERITED.includes(name))
    .map(([name]) => name);
  return {
    type: "object",
    properties: Object.fromEntries(members.map(([name, member]) => [name, constant(member ?? null, objectComparison)])),
    additionalProperties: { type: "null" },
    patternProperties: { [INHERITED_PATTERN]: {} },
    ...(required.length > 0 && { required }),
  };
}

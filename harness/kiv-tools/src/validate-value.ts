/*
 * Walks a schema and a value side by side and gathers a message for each mismatch it comes upon,
 * worded with the path to the place. The schema's `type` picks the branch, and the object and
 * array branches come back to the same entry with a longer path, all pushing into one shared list.
 * `oneOf` is the exception: it tries its members on lists of their own, so failed tries leave no
 * messages behind. An empty list means that the value passed.
 */
import { isPlainJsonRecord, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { isPlainJsonArray, type ScalarType, scalarMatches } from "./plain-json.ts";

const NOUNS: Readonly<Record<ScalarType, string>> = {
  string: "a string",
  number: "a finite number",
  integer: "an integer",
  boolean: "a boolean",
  null: "null",
};

/** In how far a value breaks a supported schema. `label` is what the value is called in the answers. */
export function validateJsonSchemaValue(schema: JsonObject, value: unknown, label: string): string[] {
  const violations: string[] = [];
  collect(schema, value, label, violations);
  return violations;
}

function collect(schema: JsonObject, value: unknown, path: string, violations: string[]): void {
  const { type } = schema;
  if (type === "object") collectObject(schema, value, path, violations);
  else if (type === "array") collectArray(schema, value, path, violations);
  else {
    const violation = scalarViolation(schema, value);
    if (violation !== undefined) violations.push(`"${path}" must be ${violation}`);
    else if (schema.oneOf !== undefined) collectOneOf(schema, value, path, violations);
  }
}

/**
 * Returns the first reason only, in the order enum, const, type, so a scalar gets one message even
 * when it breaks several rules.
 */
function scalarViolation(schema: JsonObject, value: unknown): string | undefined {
  if (Object.hasOwn(schema, "enum") && !(schema.enum as unknown[]).includes(value)) {
    return `one of ${JSON.stringify(schema.enum)}`;
  }
  if (Object.hasOwn(schema, "const") && schema.const !== value) return JSON.stringify(schema.const);
  const type = schema.type as ScalarType | undefined;
  return type === undefined || scalarMatches(type, value) ? undefined : NOUNS[type];
}

function collectObject(schema: JsonObject, value: unknown, path: string, violations: string[]): void {
  if (!isPlainJsonRecord(value)) {
    violations.push(`"${path}" must be an object`);
    return;
  }
  const properties = (schema.properties ?? {}) as Record<string, JsonObject>;
  const required = (schema.required ?? []) as readonly string[];
  // A missing name is reported only if it is required. With the label "arguments", a required
  // `path` and the value {}, this gives "arguments.path" is required.
  for (const [name, property] of Object.entries(properties)) {
    if (Object.hasOwn(value, name)) collect(property, value[name], `${path}.${name}`, violations);
    else if (required.includes(name)) violations.push(`"${path}.${name}" is required`);
  }
  // Only a literal `false` closes the object; with anything else, unknown names pass in silence.
  if (schema.additionalProperties !== false) return;
  for (const name of Object.keys(value)) {
    if (!Object.hasOwn(properties, name)) violations.push(`"${path}.${name}" is not a known property`);
  }
}

function collectArray(schema: JsonObject, value: unknown, path: string, violations: string[]): void {
  if (!isPlainJsonArray(value)) {
    violations.push(`"${path}" must be an array`);
    return;
  }
  if (schema.items === undefined) return;
  for (const [index, item] of value.entries())
    collect(schema.items as JsonObject, item, `${path}[${index}]`, violations);
}

function collectOneOf(schema: JsonObject, value: unknown, path: string, violations: string[]): void {
  const members = schema.oneOf as JsonObject[];
  // Two matches are as wrong as none, hence the count rather than a search for the first match.
  const matching = members.filter((member) => validateJsonSchemaValue(member, value, path).length === 0);
  if (matching.length !== 1) violations.push(`"${path}" must match exactly one of ${members.length} schemas`);
}

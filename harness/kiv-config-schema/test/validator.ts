import { isDeepStrictEqual } from "node:util";
import type { JsonSchema, JsonSchemaObject } from "../src/index.ts";

/** Checks values against JSON Schemas as draft 2020-12 defines them, and refuses keywords that it doesn't know. */
export function createValidator(definitions: Readonly<Record<string, JsonSchema>>) {
  const rules: {
    [Keyword in keyof JsonSchemaObject]-?: (rule: never, value: unknown, whole: JsonSchemaObject) => boolean;
  } = {
    $comment: () => true,
    title: () => true,
    description: () => true,
    default: () => true,
    "x-trellon": () => true,

    $ref: (reference: string, value) => {
      const definition = definitions[reference.replace("#/$defs/", "")];
      if (definition === undefined) throw new Error(`${reference} leads nowhere`);
      return isValid(definition, value);
    },
    type: (types: string | string[], value) => [types].flat().some((type) => isOfType(type, value)),
    const: (expected: unknown, value) => isDeepStrictEqual(expected, value),
    anyOf: (choices: JsonSchema[], value) => choices.some((choice) => isValid(choice, value)),
    allOf: (members: JsonSchema[], value) => members.every((member) => isValid(member, value)),
    not: (schema: JsonSchema, value) => !isValid(schema, value),

    minimum: (bound: number, value) => typeof value !== "number" || value >= bound,
    maximum: (bound: number, value) => typeof value !== "number" || value <= bound,
    multipleOf: (step: number, value) => typeof value !== "number" || value % step === 0,
    minLength: (length: number, value) => typeof value !== "string" || Array.from(value).length >= length,
    maxLength: (length: number, value) => typeof value !== "string" || Array.from(value).length <= length,
    pattern: (source: string, value) => typeof value !== "string" || new RegExp(source, "u").test(value),

    prefixItems: (schemas: JsonSchema[], value) =>
      !Array.isArray(value) ||
      value.slice(0, schemas.length).every((item, index) => isValid(schemas[index] ?? true, item)),
    items: (schema: JsonSchema, value, { prefixItems = [] }) =>
      !Array.isArray(value) || value.slice(prefixItems.length).every((item) => isValid(schema, item)),
    minItems: (length: number, value) => !Array.isArray(value) || value.length >= length,
    maxItems: (length: number, value) => !Array.isArray(value) || value.length <= length,

    properties: (schemas: Record<string, JsonSchema>, value) =>
      members(value).every(([name, member]) => !Object.hasOwn(schemas, name) || isValid(schemas[name] ?? true, member)),
    patternProperties: (schemas: Record<string, JsonSchema>, value) =>
      members(value).every(([name, member]) =>
        Object.entries(schemas).every(
          ([source, schema]) => !new RegExp(source, "u").test(name) || isValid(schema, member),
        ),
      ),
    additionalProperties: (schema: JsonSchema, value, { properties = {}, patternProperties = {} }) =>
      members(value)
        .filter(([name]) => !Object.hasOwn(properties, name))
        .filter(([name]) => !Object.keys(patternProperties).some((source) => new RegExp(source, "u").test(name)))
        .every(([, member]) => isValid(schema, member)),
    propertyNames: (schema: JsonSchema, value) => members(value).every(([name]) => isValid(schema, name)),
    required: (names: string[], value) => !isObject(value) || names.every((name) => Object.hasOwn(value, name)),
  };

  function isValid(schema: JsonSchema, value: unknown): boolean {
    if (typeof schema === "boolean") return schema;
    return Object.entries(schema).every(([keyword, rule]) => {
      const check = rules[keyword as keyof JsonSchemaObject];
      if (check === undefined) throw new Error(`unknown keyword ${keyword}`);
      return check(rule as never, value, schema);
    });
  }
  return isValid;
}

function isOfType(type: string, value: unknown): boolean {
  if (type === "null") return value === null;
  if (type === "array") return Array.isArray(value);
  if (type === "object") return isObject(value);
  if (type === "integer") return Number.isInteger(value);
  return typeof value === type;
}

function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function members(value: unknown): [string, unknown][] {
  return isObject(value) ? Object.entries(value) : [];
}

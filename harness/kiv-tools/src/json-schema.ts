/*
 * Walks a schema from its root and collects every violation with its path, so that one
 * `JsonSchemaError` can report them together. At each node, `keywordViolations` compares the keys
 * with what `KEYWORDS` grants to the node's type, then the walk descends into `oneOf`, `items` and
 * `properties`, and `objectViolations` checks the keywords that only objects have. The schema
 * itself is never changed.
 */
import { isJsonValue, isPlainJsonRecord, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { isPlainJsonArray, type ScalarType, scalarMatches } from "./plain-json.ts";
import { JsonSchemaError } from "./tool-errors.ts";

/**
 * These may stand beside any supported type and need only be JSON. They aren't compared with the
 * type: `{ type: "number", default: "x" }` passes.
 */
const ANNOTATIONS = ["description", "title", "default", "examples"];
const SCALAR_KEYWORDS = ["type", "enum", "const"];

/** "any" stands for a schema that names no type. */
type SchemaType = ScalarType | "array" | "object" | "any";

/** What a schema of each type may say, beside annotations. */
const KEYWORDS: Readonly<Record<SchemaType, readonly string[]>> = {
  string: SCALAR_KEYWORDS,
  number: SCALAR_KEYWORDS,
  integer: SCALAR_KEYWORDS,
  boolean: SCALAR_KEYWORDS,
  null: SCALAR_KEYWORDS,
  array: ["type", "items"],
  object: ["type", "properties", "required", "additionalProperties"],
  any: ["oneOf", "enum", "const"],
};

/** Refuses a schema that says something which `validateJsonSchemaValue` doesn't check. Names all such places. */
export function assertSupportedJsonSchema(schema: unknown): asserts schema is JsonObject {
  const violations = schemaViolations(schema);
  if (violations.length > 0) throw new JsonSchemaError(violations);
}

/** The same, for values that have to be objects. */
export function assertObjectJsonSchema(schema: unknown): asserts schema is JsonObject {
  assertSupportedJsonSchema(schema);
  // A root that has only `oneOf` is refused too, even if each of its members is an object schema.
  if (schema.type !== "object") {
    throw new JsonSchemaError(['schema.type must be "object" (structured output is object-rooted)']);
  }
}

function schemaViolations(schema: unknown): string[] {
  const violations: string[] = [];
  // Holds only the nodes between the root and the current one, not all that were visited. One
  // schema object used for two properties therefore passes, while a cycle is reported instead of
  // recursing without end.
  const ancestors = new Set<unknown>();

  const walk = (node: unknown, path: string): void => {
    if (!isPlainJsonRecord(node)) {
      violations.push(`${path} must be a schema object`);
      return;
    }
    if (ancestors.has(node)) {
      violations.push(`${path} must not contain itself`);
      return;
    }
    ancestors.add(node);
    violations.push(...keywordViolations(node, path));
    // Children are walked even where the keyword itself was refused, so faults further down are
    // named in the same error, such as one at `schema.properties.a.oneOf[1]`.
    if (Array.isArray(node.oneOf))
      for (const [index, member] of node.oneOf.entries()) walk(member, `${path}.oneOf[${index}]`);
    if (node.items !== undefined) walk(node.items, `${path}.items`);
    if (isPlainJsonRecord(node.properties)) {
      for (const [name, property] of Object.entries(node.properties)) walk(property, `${path}.properties.${name}`);
    }
    violations.push(...objectViolations(node, path));
    // Must follow the walk of the children, and must happen at all: otherwise a second use of this
    // node beside the first would look like a cycle.
    ancestors.delete(node);
  };

  walk(schema, "schema");
  return violations;
}

function* keywordViolations(node: Record<string, unknown>, path: string): Generator<string> {
  const type = schemaTypeOf(node);
  // Without a known type there is no list of keywords to compare with, so the type is the only
  // complaint about this node's keys.
  if (type === undefined) {
    yield `${path}.type ${JSON.stringify(node.type)} is not supported`;
    return;
  }
  // A key gets one complaint at most. As unsupported keywords are sorted out first, `enum` and
  // `const` never reach `isScalarOf` for an array or object type, which its cast relies on.
  for (const [key, value] of Object.entries(node)) {
    if (ANNOTATIONS.includes(key)) {
      if (!isJsonValue(value)) yield `${path}.${key} must be plain JSON`;
    } else if (!KEYWORDS[type].includes(key)) yield `${path}.${key} is not supported`;
    else if (key === "enum" && !(isFilledArray(value) && value.every((member) => isScalarOf(type, member)))) {
      yield `${path}.enum must be an array of values of the schema's type`;
    } else if (key === "const" && !isScalarOf(type, value)) {
      yield `${path}.const must be a value of the schema's type`;
    } else if (key === "oneOf" && !isFilledArray(value)) yield `${path}.oneOf must be an array of schemas`;
  }
}

function schemaTypeOf(node: Record<string, unknown>): SchemaType | undefined {
  // A `type` key that holds `undefined` is still a key: such a node is refused and not taken as
  // one without a type.
  if (!Object.hasOwn(node, "type")) return "any";
  const { type } = node;
  // "any" is a key of `KEYWORDS` but not a type that a schema may write. The own-key test keeps
  // inherited names such as "toString" from counting as types.
  return typeof type === "string" && type !== "any" && Object.hasOwn(KEYWORDS, type) ? (type as SchemaType) : undefined;
}

function isScalarOf(type: SchemaType, value: unknown): boolean {
  // "number" covers integers here. Without a type, `enum: [1, "a", null]` passes; under "integer",
  // `enum: [1, 1.5]` fails because of 1.5.
  const types: readonly SchemaType[] = type === "any" ? ["string", "number", "boolean", "null"] : [type];
  return types.some((each) => scalarMatches(each as ScalarType, value));
}

function isFilledArray(value: unknown): value is unknown[] {
  return isPlainJsonArray(value) && value.length > 0;
}

function* objectViolations(node: Record<string, unknown>, path: string): Generator<string> {
  if (node.type !== "object") return;
  // The default applies only to `undefined`, so `properties: null` is reported. If `properties` is
  // left out, each name in `required` is reported, as none can be found.
  const { properties = {}, required, additionalProperties } = node;
  if (!isPlainJsonRecord(properties)) yield `${path}.properties must be an object of schemas`;
  if (required !== undefined) {
    if (!isPlainJsonArray(required) || !required.every((name) => typeof name === "string")) {
      yield `${path}.required must be an array of strings`;
    } else {
      for (const name of required) {
        if (!isPlainJsonRecord(properties) || !Object.hasOwn(properties, name)) {
          yield `${path}.required names "${name}" which is not in properties`;
        }
      }
    }
  }
  if (additionalProperties !== undefined && typeof additionalProperties !== "boolean") {
    yield `${path}.additionalProperties must be a boolean`;
  }
}

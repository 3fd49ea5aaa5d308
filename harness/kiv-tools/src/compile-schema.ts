import { isJsonObject, type JsonObject, type JsonValue, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { assertSupportedJsonSchema } from "./json-schema.ts";
import type { ParameterSpec, SchemaSpec } from "./schema-spec.ts";
import { JsonSchemaError } from "./tool-errors.ts";

/** The JSON Schema that a written schema stands for. */
export function compileSchema(spec: SchemaSpec): JsonObject {
  return checked(compileNode(detached(spec)));
}

/** The JSON Schema of a tool's arguments. */
export function compileParameters(spec: ParameterSpec): JsonObject {
  const root = detached(spec);
  // An argument may be called "type", but then a schema stands there and not a text.
  return checked(compileNode(typeof root.type === "string" ? root : { type: "object", properties: root }));
}

function detached(spec: unknown): JsonObject {
  const root: unknown = snapshotJsonValue(spec);
  if (!isJsonObject(root)) throw new JsonSchemaError(["schema must be a plain JSON object"]);
  return root;
}

function checked(schema: JsonObject): JsonObject {
  assertSupportedJsonSchema(schema);
  return schema;
}

/** What is malformed stays as it is: the check that follows names it. */
function compileNode(node: JsonObject): JsonObject {
  const { type, properties, required, items, oneOf, ...rest } = node;
  const names = requiredNames(properties, required);
  return {
    ...(type !== undefined && type !== "json" && { type }),
    ...rest,
    ...(properties !== undefined && { properties: mapObject(properties, compileMember) }),
    ...(names !== undefined && { required: names }),
    ...(items !== undefined && { items: compileMember(items) }),
    ...(oneOf !== undefined && { oneOf: Array.isArray(oneOf) ? oneOf.map(compileMember) : oneOf }),
  };
}

function compileMember(member: JsonValue): JsonValue {
  return isJsonObject(member) ? compileNode(member) : member;
}

/** The names that are listed and those of the properties that are flagged. */
function requiredNames(properties: JsonValue | undefined, required: JsonValue | undefined): JsonValue | undefined {
  // A flag belongs to the object around this one.
  const listed = required === undefined || typeof required === "boolean" ? [] : required;
  if (!Array.isArray(listed)) return listed;
  const flagged = isJsonObject(properties)
    ? Object.keys(properties).filter((name) => {
        const member = properties[name];
        return isJsonObject(member) && member.required === true;
      })
    : [];
  const names = [...new Set([...listed, ...flagged])];
  return names.length > 0 ? names : undefined;
}

function mapObject(value: JsonValue, map: (member: JsonValue) => JsonValue): JsonValue {
  if (!isJsonObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, map(member)]));
}

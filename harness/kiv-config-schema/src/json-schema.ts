/** A JSON Schema, draft 2020-12, as far as configurations need it. */
export type JsonSchema = boolean | JsonSchemaObject;

export interface JsonSchemaObject {
  $ref?: string;
  $comment?: string;
  title?: string;
  description?: string;
  default?: unknown;
  /** What only this harness knows of a value: its role, and whether it can change under a running plugin. */
  "x-trellon"?: { role?: string; volatile?: boolean };

  type?: JsonType | JsonType[];
  const?: unknown;
  anyOf?: JsonSchema[];
  allOf?: JsonSchema[];
  not?: JsonSchema;

  minimum?: number;
  maximum?: number;
  multipleOf?: number;
  minLength?: number;
  maxLength?: number;
  pattern?: string;

  items?: JsonSchema;
  prefixItems?: JsonSchema[];
  minItems?: number;
  maxItems?: number;

  properties?: Record<string, JsonSchema>;
  patternProperties?: Record<string, JsonSchema>;
  additionalProperties?: JsonSchema;
  propertyNames?: JsonSchema;
  required?: string[];
}

export type JsonType = "null" | "boolean" | "number" | "integer" | "string" | "array" | "object";

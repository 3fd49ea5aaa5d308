import { checkVolatilePlaces, Schema, type SchemaNode } from "@quorvane-ai/plaxen";

const SEGMENTS: Readonly<Record<string, string>> = { "<key>": "keys", "*": "inner" };

/** Refuses a schema with a volatile field that has no fixed place. `path` is where the schema itself stands. */
export function validateVolatilePlacement(node: SchemaNode, path: string): void {
  try {
    checkVolatilePlaces(node, []);
  } catch (error) {
    if (!Schema.ValidationError.is(error)) throw error;
    const segments = (error.options.path ?? []).map((key) => `/${SEGMENTS[key] ?? key}`);
    throw new TypeError(
      `${path}${segments.join("")}: volatile fields require a fixed object path without an enclosing volatile field`,
      { cause: error },
    );
  }
}

import type { SchemaNode } from "@quorvane-ai/plaxen";
import type { JsonSchema } from "./json-schema.ts";
import { expressions } from "./loader-expression.ts";
import { accepts, NodeProjection } from "./node-projection.ts";
import { createPatternCheck } from "./pattern-check.ts";
import { validateVolatilePlacement } from "./volatile-placement.ts";

/** What a configuration schema says, in JSON Schema. Every value may also be a loader expression. */
export interface Projection {
  readonly schema: JsonSchema;
  /** What `schema` refers to, by the names under "$defs". */
  readonly definitions: Readonly<Record<string, JsonSchema>>;
  /** Whether the value may be left out. */
  readonly acceptsMissing: boolean;
  /** What the JSON Schema can't say. */
  readonly limitations: readonly string[];
}

/** `name` begins the names of the definitions and the places in messages. */
export type ConfigProjector = (node: SchemaNode, name: string) => Projection;

export async function createConfigProjector(): Promise<ConfigProjector> {
  const isPortable = await createPatternCheck();
  return (node, name) => {
    validateVolatilePlacement(node, name);
    const projection = new NodeProjection(name, isPortable);
    const schema = expressions(projection.schemaOf(node));
    const definitions = Object.entries(projection.definitions).map(
      // The values that refer to a definition may be expressions themselves.
      ([key, definition]) => [key, expressions(definition, false)] as const,
    );
    return {
      schema,
      definitions: Object.fromEntries(definitions),
      acceptsMissing: accepts(node, undefined),
      limitations: [...projection.limitations],
    };
  };
}

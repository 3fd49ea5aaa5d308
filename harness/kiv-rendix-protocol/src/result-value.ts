import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";

/** Takes bytes out of a result: they travel beside it, and the returned null stands in their place at `path`. */
export type ByteWriter = (path: readonly (string | number)[], bytes: Uint8Array) => null;

export interface ResultValueSpec<Result = unknown> {
  /** "strict" results have a schema; "src-json" ones only have to be lossless JSON. */
  readonly mode: "strict" | "src-json";
  /** The type's package, "#" and name, such as "@quorvane-ai/kiv-agent#Agent". */
  readonly typeSymbol: string;
  /** Makes the schema of a strict wire value. */
  readonly create?: () => { parse(value: unknown): unknown };
  readonly decode?: (value: unknown) => Result;
  /** Makes the wire value. Without an answer the result itself is sent. */
  readonly encode?: (value: Result, writeBytes: ByteWriter) => JsonValue | undefined;
  readonly description?: string;
  readonly jsonSchema?: JsonObject;
  /** Why there is no JSON schema. */
  readonly jsonSchemaError?: string;
}

/** How a method's result travels. */
export class ResultValue<Result = unknown> implements ResultValueSpec<Result> {
  readonly mode: ResultValueSpec["mode"];
  readonly typeSymbol: string;
  readonly create: ResultValueSpec<Result>["create"];
  readonly decode: ResultValueSpec<Result>["decode"];
  readonly encode: ResultValueSpec<Result>["encode"];
  readonly description: string | undefined;
  readonly jsonSchemaError: string | undefined;
  private readonly spec: ResultValueSpec<Result>;
  private projection: { readonly schema: JsonObject | undefined } | undefined;

  constructor(spec: ResultValueSpec<Result>) {
    this.spec = spec;
    this.mode = spec.mode;
    this.typeSymbol = spec.typeSymbol;
    this.create = spec.create;
    this.decode = spec.decode;
    this.encode = spec.encode;
    this.description = spec.description;
    this.jsonSchemaError = spec.jsonSchemaError;
  }

  /** The schema under the result's own description. Made on first use: few results are ever documented. */
  get jsonSchema(): JsonObject | undefined {
    this.projection ??= { schema: describedSchema(this.spec) };
    return this.projection.schema;
  }
}

function describedSchema({
  jsonSchema,
  description,
}: Pick<ResultValueSpec, "jsonSchema" | "description">): JsonObject | undefined {
  if (jsonSchema === undefined) return undefined;
  const { description: _ofType, ...schema } = jsonSchema;
  return description === undefined ? schema : { ...schema, description };
}

import { compileParameters, compileSchema } from "./compile-schema.ts";
import type { ArgumentsOf, ParameterSpec, SchemaSpec, ValueOf } from "./schema-spec.ts";
import type { ToolDefinition, ToolOutput } from "./tool-definition.ts";

/** A tool definition whose schemas are still written in the short form of `SchemaSpec`. */
export type ToolSpec<Parameters extends ParameterSpec, Output extends SchemaSpec> = Omit<
  ToolDefinition<ArgumentsOf<Parameters>, ValueOf<Output>>,
  "parameters" | "output"
> & {
  readonly parameters: Parameters;
  readonly output: { readonly schema: Output } & Omit<ToolOutput<ArgumentsOf<Parameters>, ValueOf<Output>>, "schema">;
};

/**
 * Makes a tool ready to be registered. The arguments that its functions get, and the value that `execute` answers with,
 * have the types that the schemas describe:
 *
 *     defineTool({
 *       name: "double",
 *       description: "Doubles a number.",
 *       parameters: { number: { type: "number", required: true } },
 *       output: { schema: { type: "number" }, render: (_, value) => [{ type: "text", text: String(value) }] },
 *       execute: ({ number }) => number * 2,
 *     })
 */
export function defineTool<const Parameters extends ParameterSpec, const Output extends SchemaSpec>(
  spec: ToolSpec<Parameters, Output>,
): ToolDefinition<ArgumentsOf<Parameters>, ValueOf<Output>> {
  const { parameters, output, ...rest } = spec;
  return {
    ...rest,
    parameters: compileParameters(parameters),
    output: { ...output, schema: compileSchema(output.schema) },
  } as ToolDefinition<ArgumentsOf<Parameters>, ValueOf<Output>>;
}

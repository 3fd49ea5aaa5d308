import type { SchemaNode } from "@quorvane-ai/plaxen";
import { type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { includePatches, metadata } from "./entry-rows.ts";
import type { JsonSchema, JsonSchemaObject } from "./json-schema.ts";
import { LOADER_EXPRESSION_SCHEMA } from "./loader-expression.ts";
import { isNativeConfigSchema } from "./native-schema.ts";
import { createConfigProjector } from "./projector.ts";

export interface Diagnostic {
  readonly level: "error" | "warning";
  readonly message: string;
}

/** Answers with the plugin that a row names, as the profile would load it. */
export type LoadPlugin = (name: string) => Promise<unknown>;

export interface SchemaDocument extends JsonSchemaObject {
  $schema: string;
  $defs: Record<string, JsonSchema>;
}

const ENTRY_LIST: JsonSchemaObject = { type: "array", items: { $ref: "#/$defs/entry" } };

/**
 * The schema of an entry list with these rows. The configuration of each row is what its plugin says of it; a plugin that
 * doesn't say anything leaves it open.
 */
export async function entryListSchemaOf(
  rows: readonly EntryRow[],
  load: LoadPlugin,
  report: (diagnostic: Diagnostic) => void,
): Promise<SchemaDocument> {
  const project = await createConfigProjector();
  const $defs: Record<string, JsonSchema> = { loaderExpression: LOADER_EXPRESSION_SCHEMA };
  const rules = [ruleFor("name", "trellon:group", ENTRY_LIST, false)];
  for (const { id, name, config } of withMembers(rows)) {
    try {
      if (name === "trellon:include") includePatches(isPlainRecord(config) ? config.patches : undefined);
      if (name.startsWith("trellon:")) continue;
      const Config = configOf(await load(name));
      if (id === undefined || Config === undefined) continue;
      const { schema, definitions, acceptsMissing, limitations } = project(Config, id);
      Object.assign($defs, definitions);
      const comment = limitations.length > 0 && typeof schema === "object" && { $comment: limitations.join("; ") };
      rules.push(ruleFor("id", id, comment ? { ...schema, ...comment } : schema, !acceptsMissing));
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      report({ level: "error", message: `The configuration of ${id ?? name} has no schema: ${reason}` });
    }
  }
  $defs.entry = { type: "object", properties: metadata(), required: ["name"], allOf: rules };
  return { $schema: "https://json-schema.org/draft/2020-12/schema", ...ENTRY_LIST, $defs };
}

/** What holds for the configuration of rows whose `member` has the value. */
function ruleFor(member: string, value: string, config: JsonSchema, isRequired: boolean): JsonSchemaObject {
  return {
    anyOf: [
      { not: { properties: { [member]: { const: value } }, required: [member] } },
      { properties: { config }, ...(isRequired && { required: ["config"] }) },
    ],
  };
}

/** The rows, each group followed by those in it. */
export function withMembers(rows: readonly EntryRow[]): EntryRow[] {
  return rows.flatMap((row) => (isGroupRow(row) ? [row, ...withMembers(row.config)] : [row]));
}

export function configOf(plugin: unknown): SchemaNode | undefined {
  const { Config } = plugin as { Config?: unknown };
  if (Config === undefined || isNativeConfigSchema(Config)) return Config;
  throw new TypeError("its plugin describes it with another schema library");
}

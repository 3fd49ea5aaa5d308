import { type EntryRow, entryListSchema, isGroupRow, sortKeys } from "@quorvane-ai/trellon-plugin-loader";
import { parse, stringify } from "yaml";
import { editYaml } from "./edit-yaml.ts";

/** How one kind of file holds an entry list. */
export interface Format {
  parse(text: string): unknown;
  print(rows: EntryRow[]): string;
  /** The text with other rows, as close to what a person wrote as the format allows. */
  edit(text: string, before: EntryRow[], after: EntryRow[]): string;
}

const yaml: Format = {
  parse: (text) => parse(text, entryListSchema),
  print: (rows) => stringify(rows.map(inOrder), entryListSchema),
  edit: (text, before, after) => editYaml(text, before, after.map(inOrder)) ?? yaml.print(after),
};

const json: Format = {
  parse: (text) => JSON.parse(text),
  print: (rows) => `${JSON.stringify(rows.map(inOrder), undefined, 2)}\n`,
  edit: (_text, _before, after) => json.print(after),
};

/** By file extension. */
export const formats = new Map<string, Format>([
  [".yml", yaml],
  [".yaml", yaml],
  [".json", json],
]);

function inOrder(row: EntryRow): EntryRow {
  return sortKeys(isGroupRow(row) ? { ...row, config: row.config.map(inOrder) } : { ...row });
}

import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { assignIds, type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { type Format, formats } from "./format.ts";
import { replaceFile } from "./replace-file.ts";

export type ConfigFileStage = "read" | "parse" | "validate";

/** A config file can't be used as it is. */
export class ConfigFileError extends Error {
  override readonly name = "ConfigFileError";
  readonly stage: ConfigFileStage;
  readonly filename: string;

  constructor(stage: ConfigFileStage, filename: string, cause: unknown) {
    super(`cannot ${stage} config file ${filename}: ${cause instanceof Error ? cause.message : String(cause)}`, {
      cause,
    });
    this.stage = stage;
    this.filename = filename;
  }
}

/** A file that holds an entry list, with what it held when it was last read or written. */
export class ConfigFile {
  readonly filename: string;
  private readonly format: Format;
  private text: string | undefined;
  /** Nothing before the first successful read. */
  rows: EntryRow[] | undefined;

  constructor(filename: string) {
    const extension = extname(filename);
    const format = formats.get(extension);
    if (!format) throw new Error(`extension "${extension}" not supported`);
    this.filename = filename;
    this.format = format;
  }

  /**
   * Reads the file and tells whether its text changed. A file that can't be used leaves the last good rows in place.
   *
   * @param taken Answers with the ids that rows without one must not get. Asked when the text is there.
   */
  async read(taken: () => Iterable<string>): Promise<boolean> {
    const text = await this.attempt("read", () => readFile(this.filename, "utf8"));
    if (text === this.text) return false;
    const content = await this.attempt("parse", () => this.format.parse(text));
    const rows = await this.attempt("validate", () => checkRows(content));
    this.rows = assignIds(rows, this.rows, taken());
    this.text = text;
    return true;
  }

  /** Writes the first content, unless there is a file by now. */
  async create(rows: EntryRow[]): Promise<void> {
    await replaceFile(this.filename, this.format.print(rows), "");
  }

  /** Writes the rows, unless somebody has changed the file since it was last read. */
  async write(rows: EntryRow[]): Promise<void> {
    const { text: before = "", rows: current = [] } = this;
    const text = this.format.edit(before, current, rows);
    await replaceFile(this.filename, text, before);
    this.text = text;
    this.rows = rows;
  }

  private async attempt<T>(stage: ConfigFileStage, step: () => T | Promise<T>): Promise<T> {
    try {
      return await step();
    } catch (error) {
      throw new ConfigFileError(stage, this.filename, error);
    }
  }
}

function checkRows(content: unknown): EntryRow[] {
  if (!Array.isArray(content)) throw new TypeError("config file must be a top-level array");
  return content.map((row, position) => checkRow(row, `row ${position + 1}`));
}

function checkRow(row: unknown, label: string): EntryRow {
  if (!isNamed(row)) throw new TypeError(`${label} must be a mapping with a "name"`);
  if (row.id != null && typeof row.id !== "string") throw new TypeError(`the id of ${label} must be text`);
  if (isGroupRow(row)) row.config.forEach((member, position) => checkRow(member, `${label} row ${position + 1}`));
  return row;
}

function isNamed(row: unknown): row is EntryRow {
  return typeof row === "object" && row !== null && "name" in row && typeof row.name === "string" && row.name !== "";
}

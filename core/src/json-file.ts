import { readFileSync, renameSync } from "node:fs";
import { writeFileAtomicSync } from "@quorvane-ai/kiv-util-fs";

/** What a file of settings or state looks like. */
export interface JsonFileForm<Value> {
  /** What holds while there is no file. */
  initial: Value;
  /** Checks what the file holds. By throwing, it says that the file is damaged. */
  parse(json: unknown): Value;
}

/** One process owns the file: it is read when it is opened, and never again. */
export interface JsonFile<Value> {
  read(): Value;
  /** On the disk when it returns. When it throws, `read` gives what it gave before. */
  write(value: Value): void;
}

export interface JsonFileOptions {
  /** Called for a damaged file, after that was set aside. */
  report(what: string, error: unknown): void;
}

export function openJsonFile<Value>(
  path: string,
  form: JsonFileForm<Value>,
  options: JsonFileOptions,
): JsonFile<Value> {
  let current = load(path, form, options);
  return {
    read: () => current,
    write(value) {
      writeJsonFile(path, value);
      current = value;
    },
  };
}

/** Replaces the file in one step. Only its owner can read it. */
export function writeJsonFile(path: string, value: unknown): void {
  writeFileAtomicSync(path, `${JSON.stringify(value, undefined, 2)}\n`, { mode: 0o600, dirMode: 0o700 });
}

/** Nothing when there is no such file. One that is there and can't be read is a failure, not an empty one. */
export function readTextFile(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

function load<Value>(path: string, form: JsonFileForm<Value>, options: JsonFileOptions): Value {
  const text = readTextFile(path);
  if (text === undefined) return form.initial;
  try {
    // Some editors begin a file with a byte order mark.
    return form.parse(JSON.parse(text.replace(/^\uFEFF/, "")));
  } catch (error) {
    const aside = `${path}.damaged-${Date.now()}`;
    renameSync(path, aside);
    // The parser's own message quotes the file.
    options.report(`${path} is damaged and was moved to ${aside}`, error instanceof SyntaxError ? "not JSON" : error);
    return form.initial;
  }
}

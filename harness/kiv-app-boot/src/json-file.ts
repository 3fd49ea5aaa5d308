/*
 * Parses JSON and turns a syntax error into a BootError that names the file and keeps the cause.
 */
import { messageOf } from "@quorvane-ai/kiv-error";
import { BIN_NAME, BootError } from "./boot-error.ts";

export function parseJsonFile(text: string, path: string, binName = BIN_NAME): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new BootError(binName, `failed to parse ${path}: ${messageOf(error)}`, "INVALID_JSON", { cause: error });
  }
}

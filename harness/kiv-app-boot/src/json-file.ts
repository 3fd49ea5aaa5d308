import { BootError, reasonOf } from "./boot-error.ts";

export function parseJsonFile(text: string, path: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new BootError(`failed to parse ${path}: ${reasonOf(error)}`, "INVALID_JSON", { cause: error });
  }
}

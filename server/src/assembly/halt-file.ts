import { readTextFile, writeJsonFile } from "@plenvaro/core";
import { createHalt, parseHaltEnv, parseHaltFile, type Halt } from "@plenvaro/kernel";
import type { Environment } from "./server.ts";

/**
 * Begins with the scopes of the file and of the environment. Any of them can be lifted, since the desktop shell fills
 * the variable from this very file. The shell reads and writes it too, so a damaged one is not set aside.
 */
export function openHalt(path: string, env: Environment): Halt {
  return createHalt({
    scopes: [...parseHaltFile(readTextFile(path)), ...parseHaltEnv(env)],
    save: (scopes) => writeJsonFile(path, { scopes }),
  });
}

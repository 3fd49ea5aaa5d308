import { readTextFile, writeJsonFile } from "@plenvaro/core";
import { createHalt, isDamagedHaltFile, parseHaltEnv, parseHaltFile, type Halt } from "@plenvaro/kernel";
import type { Server } from "../server.ts";

/**
 * Begins with the scopes of the file and of the environment. Any of them can be lifted, since the desktop shell fills
 * the variable from this very file. The shell reads and writes it too, so a damaged one is not set aside.
 */
export function openHalt(path: string, { env, report }: Pick<Server, "env" | "report">): Halt {
  const text = readTextFile(path);
  if (text !== undefined && isDamagedHaltFile(text)) report(`${path} is damaged`, "it halts nothing");
  return createHalt({
    scopes: [...parseHaltFile(text), ...parseHaltEnv(env)],
    save: (scopes) => writeJsonFile(path, { scopes }),
  });
}

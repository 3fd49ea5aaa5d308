import { join } from "node:path";
import { createLogRedactor } from "@plenvaro/contracts";
import { readTextFile } from "@plenvaro/core";
import { KEYS_FILE } from "./own-files.ts";
import type { Server } from "./server.ts";

const SECRET_VARIABLE = /KEY|TOKEN|SECRET|PASSWORD|DATABASE_URL/i;
const KEY_MEMBER = /(?<=_key":\s*")[^"]+/g;

/** The log redactor, which also knows the server's own keys as they are now: those it was given and those it made. */
export function redactorOf({ env, directory }: Pick<Server, "env" | "directory">): (text: string) => string {
  const given = Object.entries(env).flatMap(([name, value]) => (SECRET_VARIABLE.test(name) && value) || []);
  const made = readTextFile(join(directory, KEYS_FILE))?.match(KEY_MEMBER) ?? [];
  return createLogRedactor([...given, ...made]);
}

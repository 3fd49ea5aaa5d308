import { join } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { createLogRedactor, defaultLogRedactor, scrubSecrets } from "@plenvaro/contracts";
import { readTextFile } from "@plenvaro/core";
import { KEYS_FILE } from "./own-files.ts";
import type { Server } from "./server.ts";

const SECRET_VARIABLE = /KEY|TOKEN|SECRET|PASSWORD|DATABASE_URL/i;
const KEY_MEMBER = /(?<=_key":\s*")[^"]+/g;
/** As in a proxy's address, which programs get in their environment. */
const URL_LOGIN = /(?<=:\/\/)[^\s/@:]*:[^\s/@]*(?=@)/g;

/** The log redactor, which also knows the server's own keys as they are now: those it was given and those it made. */
export function redactorOf({ env, directory }: Pick<Server, "env" | "directory">): (text: string) => string {
  const given = Object.entries(env).flatMap(([name, value]) => (SECRET_VARIABLE.test(name) && value) || []);
  const made = readTextFile(join(directory, KEYS_FILE))?.match(KEY_MEMBER) ?? [];
  return createLogRedactor([...given, ...made]);
}

/** What a program printed, without terminal codes and secrets. */
export function scrubOutput(raw: string, redact = defaultLogRedactor): string {
  return scrubSecrets(redact(stripVTControlCharacters(raw).replace(URL_LOGIN, "***"))).text;
}

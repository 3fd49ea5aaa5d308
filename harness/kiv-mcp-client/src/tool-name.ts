import { hash } from "node:crypto";

const MAX_LENGTH = 64;
const HASH_DIGITS = 12;

/** A name that every model provider takes. One that had to be changed ends in a hash, so that no two fall together. */
export function publicToolName(serverName: string, rawName: string): string {
  const joined = `mcp__${serverName}__${rawName}`;
  const allowed = joined.replace(/[^A-Za-z0-9_-]/gu, "_");
  if (allowed === joined && joined.length <= MAX_LENGTH) return joined;
  const digits = hash("sha256", `${serverName}\0${rawName}`).slice(0, HASH_DIGITS);
  return `${allowed.slice(0, MAX_LENGTH - HASH_DIGITS - 1)}_${digits}`;
}

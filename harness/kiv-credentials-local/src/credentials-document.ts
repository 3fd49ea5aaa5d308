/*
 * Turns the text of a credentials file into a document of two maps and throws on what it can't
 * accept. The text is read as YAML, the version is checked, and then `refs` and `records` are read
 * entry by entry, so that one bad entry fails the whole document. Unknown members at the root are
 * gathered in `ignored` instead. The store sends both what it reads and what it is about to write
 * through here.
 */
import {
  type CredentialKey,
  type CredentialRecord,
  type CredentialRef,
  credentialRef,
  isCredentialKey,
  isCredentialRefName,
  parseCredentialKey,
} from "@quorvane-ai/kiv-credentials";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { assertRecord } from "./credential-record.ts";
import { readYaml } from "./read-yaml.ts";

const VERSION = 1;

/** What a credentials file holds. */
export interface CredentialsDocument {
  readonly refs: ReadonlyMap<CredentialRef, string>;
  readonly records: ReadonlyMap<CredentialKey, CredentialRecord>;
  /** Members that mean nothing to this harness. */
  readonly ignored: readonly string[];
}

/**
 * One object shared by empty stores, so its maps must not be written to; `ReadonlyMap` guards them
 * only at compile time.
 */
export const EMPTY_DOCUMENT: CredentialsDocument = { refs: new Map(), records: new Map(), ignored: [] };

/** Reads a document, or fails: what can't be understood must not pass for an empty store. No message holds a secret. */
export function parseCredentialsDocument(text: string, file: string): CredentialsDocument {
  const root = readYaml(text, file) ?? {};
  if (!isPlainRecord(root)) throw new Error(`credentials-local: ${file} must be a mapping`);
  const names = Object.keys(root);
  // Must come before the version check, or `{}` and an empty file would be reported as the flat
  // layout.
  if (names.length === 0) return EMPTY_DOCUMENT;
  const { version, refs, records } = root;
  if (version === undefined) {
    const entries = names.length === 1 ? "entry" : "entries";
    throw new Error(
      `credentials-local: ${file} uses the pre-release flat layout. Add \`version: 1\` and nest the existing ${names.length} ${entries} under \`refs:\`. No values need to change.`,
    );
  }
  // Compared strictly: the string "1" is refused, and the message shows it with its quotes.
  if (version !== VERSION) {
    throw new Error(
      `credentials-local: ${file} declares version ${JSON.stringify(version)}; this build reads version ${VERSION}`,
    );
  }
  return {
    refs: new Map(sectionOf(refs, "refs", file).map(([name, value]) => readRef(name, value, file))),
    records: new Map(sectionOf(records, "records", file).map(([key, value]) => readRecord(key, value, file))),
    ignored: names.filter((name) => !["version", "refs", "records"].includes(name)),
  };
}

function sectionOf(section: unknown, name: string, file: string): [string, unknown][] {
  // A section whose last entry was taken out by hand is null.
  if (section === undefined || section === null) return [];
  if (isPlainRecord(section)) return Object.entries(section);
  throw new Error(`credentials-local: ${name} in ${file} must be a mapping`);
}

function readRef(name: string, value: unknown, file: string): [CredentialRef, string] {
  // The message leaves the name out, since text that can't be a name may be a secret in the wrong
  // place.
  if (!isCredentialRefName(name)) {
    throw new Error(
      `credentials-local: a name under refs in ${file} isn't one that an environment variable could have`,
    );
  }
  if (typeof value !== "string") {
    throw new Error(`credentials-local: the value for "${name}" in ${file} must be a string`);
  }
  if (value === "") {
    throw new Error(`credentials-local: the value for "${name}" in ${file} is empty; remove the key instead`);
  }
  return [credentialRef(name), value];
}

function readRecord(name: string, value: unknown, file: string): [CredentialKey, CredentialRecord] {
  if (!isCredentialKey(name)) {
    throw new Error(`credentials-local: a key under records in ${file} isn't a scope, "/" and an id`);
  }
  const key = parseCredentialKey(name);
  assertRecord(value, key, ` in ${file}`);
  // Lookups hand out the object held in the map, so a caller who could change it would change the
  // store's document.
  return [key, deepFreeze(value)];
}

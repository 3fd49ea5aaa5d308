import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { SessionFormatError } from "./format-error.ts";
import { count } from "./value-checks.ts";

/** What a parent's log records about a child session that it delegated to. */
export interface CatalogFact {
  readonly version: number;
  readonly childId: string;
  readonly childCreatedAt: number;
  readonly mode: "continuable" | "one-shot" | "unknown" | "external";
  readonly label?: string;
  /** Versions from 3 on name the child among its siblings. */
  readonly name?: string;
}

const CHILD_NAME = /^[a-z][a-z0-9-]{0,31}$/;
const MODES_BY_VERSION: readonly (readonly unknown[])[] = [
  ["continuable", "one-shot"],
  ["continuable", "one-shot", "unknown"],
  ["external"],
];

/** Checks a fact of any version. */
export function nativeCatalogFact(value: unknown, subject = "subagent/catalog"): CatalogFact {
  if (!isJsonObject(value) || value.version !== 3) return catalogFact(value, subject);
  const hasMode = value.mode === "continuable" || value.mode === "external";
  return checked(value, hasMode && isChildName(value.name), subject);
}

/** Checks a fact of the versions 0 to 2, which have no names. */
export function catalogFact(value: unknown, subject = "subagent/catalog"): CatalogFact {
  if (!isJsonObject(value)) return refuse(subject);
  const { version, mode } = value;
  const modes = typeof version === "number" ? MODES_BY_VERSION[version] : undefined;
  return checked(value, modes?.includes(mode) === true, subject);
}

function checked(fact: JsonObject, isOfItsVersion: boolean, subject: string): CatalogFact {
  const { childId, label, mode } = fact;
  const hasLabel = typeof label === "string" || (label === undefined && mode !== "continuable");
  if (!isOfItsVersion || typeof childId !== "string" || !hasLabel) return refuse(subject);
  count(fact.childCreatedAt, "catalog child creation time");
  return fact as unknown as CatalogFact;
}

/** "lead" names the root of a tree of agents. */
export function isChildName(name: unknown): boolean {
  return typeof name === "string" && CHILD_NAME.test(name) && name !== "lead";
}

function refuse(subject: string): never {
  throw new SessionFormatError(`${subject} requires a supported versioned catalog fact`);
}

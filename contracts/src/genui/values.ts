import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { JsonValue } from "../json.ts";
import { cutText } from "../text/cut-text.ts";
import { isFiniteNumber, textOf } from "../text/lenient.ts";
import { unlink } from "./links.ts";
import { GENUI_LIMITS } from "./spec.ts";

/** A node as a model wrote it. */
export type RawNode = Record<string, unknown>;

const LIST_MAX = 60;
/** However deep a caller asks for, so that the stack holds. */
const DEPTH_MAX = 100;
const MEMBERS_MAX = 40;
const PROTOTYPE_NAMES = new Set(["__proto__", "constructor", "prototype"]);
const FIELD_ID = /^[\p{L}\p{N}_.-]{1,64}$/u;

/** A copy that is plain JSON of bounded size. What can't be copied is left out. */
export function jsonSafe(value: unknown, depth = 6): JsonValue | undefined {
  if (typeof value === "string") return cutText(value, GENUI_LIMITS.string);
  if (value === null || typeof value === "boolean" || isFiniteNumber(value)) return value;
  if (!isFiniteNumber(depth) || depth <= 0) return undefined;
  const below = Math.min(depth, DEPTH_MAX) - 1;
  if (Array.isArray(value)) return definedOf(value.slice(0, LIST_MAX).map((item) => jsonSafe(item, below)));
  if (!isRecord(value)) return undefined;
  const copy: Record<string, JsonValue> = {};
  for (const name of Object.keys(value).slice(0, MEMBERS_MAX)) {
    const member = PROTOTYPE_NAMES.has(name) ? undefined : jsonSafe(value[name], below);
    if (member !== undefined) copy[name] = member;
  }
  return copy;
}

/** A text that a view may show; nothing for a blank one. The cut comes first, since it could open a link anew. */
export function shownText(value: unknown, most: number = GENUI_LIMITS.string): string | undefined {
  return unlink(cutText(textOf(value).trim(), most)).trim() || undefined;
}

export function shownTitle(value: unknown): string | undefined {
  return shownText(value, GENUI_LIMITS.title);
}

export function fieldId(value: unknown): string | undefined {
  return typeof value === "string" && FIELD_ID.test(value) ? value : undefined;
}

export function flag(value: unknown): true | undefined {
  return value === true || undefined;
}

export function oneOf<Word extends string>(words: readonly Word[], value: unknown): Word | undefined {
  return words.find((word) => word === value);
}

export function integerIn(value: unknown, least: number, most: number): number | undefined {
  return isFiniteNumber(value) && Number.isInteger(value) && value >= least && value <= most ? value : undefined;
}

export function definedOf<Item>(items: (Item | undefined)[]): Item[] {
  return items.filter((item) => item !== undefined);
}

/** Only the members that have a value, so that a spec is the same before and after it was stored. */
export function present<Members extends object>(
  members: Members,
): { [Name in keyof Members]?: Exclude<Members[Name], undefined> } {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as never;
}

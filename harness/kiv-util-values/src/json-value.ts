import { isRecord } from "./guards.ts";
import { hasIntrinsicConstructor } from "./intrinsic-constructor.ts";

export type JsonValue = null | boolean | number | string | JsonValue[] | JsonObject;
export interface JsonObject {
  [key: string]: JsonValue;
}

type Snapshot<T> = unknown extends T ? JsonValue : T;

/** Whether a value survives the way to JSON text and back unchanged. */
export function isJsonValue(value: unknown): value is JsonValue {
  return snapshotJsonValue(value) !== undefined;
}

/**
 * A deep copy that shares nothing with the value, or nothing when the value isn't lossless JSON. What is
 * tested is what is copied, so an accessor can't show one value to the test and another to the copy.
 */
export function snapshotJsonValue<T>(value: T): Snapshot<T> | undefined {
  try {
    return copyOf(value) as Snapshot<T> | undefined;
  } catch {
    // An accessor or a proxy that throws: what can't be read isn't JSON.
    return undefined;
  }
}

/** A record or list that is being copied, and how far. */
interface Copying {
  source: Record<string | number, unknown>;
  /** The keys of a record; a list goes by its indexes. */
  keys: string[] | undefined;
  size: number;
  next: number;
  copy: Record<string | number, unknown>;
}

/** Keeps its own stack, because values may be nested deeper than calls can be. */
function copyOf(root: unknown): unknown {
  const result: { root?: unknown } = {};
  const outer: Copying[] = [];
  const path = new Set<unknown>();
  let current: Copying | undefined = { source: { root }, keys: ["root"], size: 1, next: 0, copy: result };
  while (current !== undefined) {
    const { source, keys, size, next, copy } = current;
    if (next === size) {
      path.delete(source);
      current = outer.pop();
      continue;
    }
    current.next += 1;
    const key = keys?.[next] ?? next;
    const member = source[key];
    if (isScalar(member)) {
      put(copy, key, member);
      continue;
    }
    const inner = path.has(member) ? undefined : begin(member);
    if (inner === undefined) return undefined;
    put(copy, key, inner.copy);
    path.add(member);
    outer.push(current);
    current = inner;
  }
  return result.root;
}

function isScalar(value: unknown): boolean {
  if (typeof value === "number") return Number.isFinite(value) && !Object.is(value, -0);
  return typeof value === "string" || typeof value === "boolean" || value === null;
}

function begin(value: unknown): Copying | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const source = value as Record<string | number, unknown>;
  const prototype: object | null = Object.getPrototypeOf(value);
  if (Array.isArray(value)) {
    if (!isPlain(prototype, Array.prototype, "Array") || !holdsOnlyElements(value)) return undefined;
    return { source, keys: undefined, size: value.length, next: 0, copy: [] as unknown as Copying["copy"] };
  }
  if (prototype !== null && !isPlain(prototype, Object.prototype, "Object")) return undefined;
  const keys = Object.keys(value);
  const hasHiddenMembers =
    Object.getOwnPropertyNames(value).length !== keys.length || Object.getOwnPropertySymbols(value).length > 0;
  return hasHiddenMembers ? undefined : { source, keys, size: keys.length, next: 0, copy: {} };
}

/** Whether a value is a key-to-value map, and not an instance of something or a list. Its members aren't looked at. */
export function isPlainJsonRecord(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  const prototype: object | null = Object.getPrototypeOf(value);
  return prototype === null || isPlain(prototype, Object.prototype, "Object");
}

function isPlain(prototype: object | null, own: object, name: "Array" | "Object"): boolean {
  return prototype === own || (prototype !== null && hasIntrinsicConstructor(prototype, name));
}

/**
 * Whether a list has no named members. Holes pass: they read as absent, which isn't JSON.
 *
 * Finding hidden members makes the platform spell out every index as a text. For a long list that would take longer than
 * all the rest, so there they go unnoticed, and the copy doesn't have them.
 */
function holdsOnlyElements(list: unknown[]): boolean {
  if (list.length <= 100) return Reflect.ownKeys(list).length === list.length + 1;
  return Object.values(list).length === list.length && Object.getOwnPropertySymbols(list).length === 0;
}

function put(copy: Copying["copy"], key: string | number, value: unknown): void {
  // Assigning to this key would set the prototype.
  if (key === "__proto__")
    Object.defineProperty(copy, key, { value, writable: true, enumerable: true, configurable: true });
  else copy[key] = value;
}

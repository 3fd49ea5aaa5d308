import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

/** Copies records and lists all the way down, cycles included. Instances and functions are passed on as they are. */
export function copyPlain<T>(value: T): T;
export function copyPlain(value: unknown): unknown {
  const copies = new Map<unknown, unknown>();
  const copy = (original: unknown): unknown => {
    if (copies.has(original)) return copies.get(original);
    if (Array.isArray(original)) {
      const list: unknown[] = [];
      copies.set(original, list);
      for (const item of original) list.push(copy(item));
      return list;
    }
    if (!isPlainRecord(original)) return original;
    const record: Record<string, unknown> = {};
    copies.set(original, record);
    for (const [key, member] of Object.entries(original)) setMember(record, key, copy(member));
    return record;
  };
  return copy(value);
}

/** Sets an ordinary own member, also when it is called "__proto__". */
export function setMember(holder: Record<PropertyKey, unknown>, key: PropertyKey, value: unknown): void {
  if (key !== "__proto__") holder[key] = value;
  else Object.defineProperty(holder, key, { value, enumerable: true, configurable: true, writable: true });
}

/** Reads an own member, never an inherited one such as "constructor". */
export function memberOf(holder: Record<PropertyKey, unknown>, key: PropertyKey): unknown {
  return Object.hasOwn(holder, key) ? holder[key] : undefined;
}

/** Equality by content. Unless `strict`, null counts as absent, and so does a member that is null. */
export function sameContent(a: unknown, b: unknown, strict = false): boolean {
  if (a === b || Object.is(a, b) || (!strict && a == null && b == null)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameContent(item, b[index], strict));
  }
  if (a instanceof Date && b instanceof Date) return a.getTime() === b.getTime();
  if (!isPlainRecord(a) || !isPlainRecord(b)) return false;
  if (strict && Object.keys(a).length !== Object.keys(b).length) return false;
  return Object.keys({ ...a, ...b }).every(
    (key) => (!strict || Object.hasOwn(a, key)) && sameContent(memberOf(a, key), memberOf(b, key), strict),
  );
}

/** Lays one record over another, nested records likewise. A member that is null gives way to one that isn't. */
export function mergePlain(over: unknown, under: unknown): unknown {
  if (!isPlainRecord(over) || !isPlainRecord(under)) return over ?? under;
  const keys = new Set([...Object.keys(over), ...Object.keys(under)]);
  return Object.fromEntries([...keys].map((key) => [key, mergePlain(memberOf(over, key), memberOf(under, key))]));
}

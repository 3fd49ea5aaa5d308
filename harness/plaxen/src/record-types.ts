import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { mismatch } from "./mismatch.ts";
import { memberOf, setMember } from "./plain-values.ts";
import type { Resolver } from "./resolution.ts";

export const object: Resolver = (value, node, options, strict, descend) => {
  if (!isPlainRecord(value)) throw mismatch("object", value, options, node);
  const result: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(node.dict ?? {})) {
    const resolved = descend.member(value, name, field, options);
    if (resolved != null || Object.hasOwn(value, name)) setMember(result, name, resolved);
  }
  // The input adds what isn't declared; the last spread keeps the resolved members in force.
  return [strict ? result : { ...result, ...value, ...result }];
};

export const dict: Resolver = (value, node, options, strict, descend) => {
  if (!isPlainRecord(value)) throw mismatch("object", value, options, node);
  const result: Record<string, unknown> = {};
  const renamed = new Map<string, string>();
  for (const key of Object.keys(value)) {
    let name: string;
    try {
      name = String(descend.resolve(key, node.sKey, options, strict)[0]);
    } catch (error) {
      if (!strict) throw error;
      continue;
    }
    const resolved = descend.member(value, key, node.inner, options);
    // A bad member that was taken out and has no default leaves nothing behind.
    if (resolved != null || Object.hasOwn(value, key)) setMember(result, name, resolved);
    if (name !== key) renamed.set(key, name);
  }
  if (renamed.size > 0) rename(value, renamed);
  return [result];
};

/** All at once, because a new name can be the old name of another member. */
function rename(record: Record<string, unknown>, names: ReadonlyMap<string, string>): void {
  const members = Object.keys(record).map((key) => [names.get(key) ?? key, memberOf(record, key)] as const);
  for (const key of Object.keys(record)) delete record[key];
  for (const [key, member] of members) setMember(record, key, member);
}

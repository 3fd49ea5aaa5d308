/*
 * Strips from a value whatever the schema's defaults would supply again. `simplify` unwraps a
 * volatile reference and compares the value with the default; what differs goes to
 * `simplifyMembers`, which follows the schema's shape and calls `simplify` for the parts. Records
 * are compared once more on the way back, because they may have shrunk.
 */
import { isPlainRecord, isVolatileRef } from "@quorvane-ai/trellon-volatile";
import type { SchemaNode } from "./node-types.ts";
import { copyPlain, memberOf, mergePlain, sameContent } from "./plain-values.ts";

/** The smallest value that resolves to `value` again: what equals its default becomes null or is left out. */
export function simplify(value: unknown, node: SchemaNode | undefined): unknown {
  const current = isVolatileRef(value) ? value.get() : value;
  if (current == null || !node) return current;
  if (sameContent(current, node.meta.default, node.type === "dict")) return null;
  const smaller = simplifyMembers(current, node);
  // With default `{}` and two fields that default to 0, `{ x: 0, y: 0 }` equals the default only
  // after shrinking to `{}`.
  return isPlainRecord(smaller) && sameContent(smaller, node.meta.default, node.type === "dict") ? null : smaller;
}

function simplifyMembers(value: unknown, node: SchemaNode): unknown {
  const { type, dict = {}, inner, list = [] } = node;
  if (type === "union")
    return simplify(
      value,
      list.find((member) => accepts(member, value)),
    );
  if (type === "intersect") return list.map((member) => simplify(value, member)).reduce(mergePlain, null);
  if (Array.isArray(value)) {
    if (type === "array") return value.map((item) => simplify(item, inner));
    if (type === "tuple") return value.map((item, index) => simplify(item, list[index]));
  }
  if (!isPlainRecord(value)) return value;
  const members = Object.entries(value);
  // A null keeps the key: with default 1, `{ a: 1, b: 2 }` becomes `{ a: null, b: 2 }`.
  if (type === "dict") return Object.fromEntries(members.map(([key, member]) => [key, simplify(member, inner)]));
  if (type !== "object") return value;
  return Object.fromEntries(
    Object.entries(dict)
      .map(([name, field]) => [name, simplify(memberOf(value, name), field)] as const)
      .filter(([, member]) => member != null),
  );
}

function accepts(node: SchemaNode, value: unknown): boolean {
  try {
    // Resolving may rewrite its input, so the trial gets a copy.
    node(copyPlain(value));
    return true;
  } catch {
    return false;
  }
}

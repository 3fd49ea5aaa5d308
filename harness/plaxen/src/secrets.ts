import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { lazyTarget } from "./lazy.ts";
import type { SchemaNode } from "./node-types.ts";

export const HIDDEN = "***";

/** A copy for messages, in which everything that the schema calls a secret, in any of its branches, is masked. */
export function withoutSecrets(value: unknown, node: SchemaNode | undefined): unknown {
  if (value == null || !node) return value;
  if (node.meta.role === "secret") return HIDDEN;
  const { type, dict = {}, list = [] } = node;
  if (type === "union" || type === "intersect") return list.reduce(withoutSecrets, value);
  if (type === "transform" || type === "lazy") return withoutSecrets(value, innerOf(node));
  if (Array.isArray(value) && (type === "array" || type === "tuple")) {
    return value.map((item, index) => withoutSecrets(item, type === "tuple" ? list[index] : node.inner));
  }
  if (isPlainRecord(value) && (type === "object" || type === "dict")) {
    const fieldOf = (key: string): SchemaNode | undefined => (Object.hasOwn(dict, key) ? dict[key] : node.inner);
    return Object.fromEntries(
      Object.entries(value).map(([key, member]) => [key, withoutSecrets(member, fieldOf(key))]),
    );
  }
  // A value of another shape than expected can hold the secret anywhere, or be it.
  return holdsSecret(node, new Set()) ? HIDDEN : value;
}

function holdsSecret(node: SchemaNode, seen: Set<SchemaNode>): boolean {
  if (node.meta.role === "secret") return true;
  if (seen.has(node)) return false;
  seen.add(node);
  const children = [...Object.values(node.dict ?? {}), ...(node.list ?? []), innerOf(node)];
  return children.some((child) => child !== undefined && holdsSecret(child, seen));
}

function innerOf(node: SchemaNode): SchemaNode | undefined {
  return node.type === "lazy" ? lazyTarget(node) : node.inner;
}

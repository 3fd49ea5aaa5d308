/*
 * Resolves lists item by item through `descend.member`, which may rewrite or delete items of the
 * given list meanwhile. An array then hands back a shortened replacement, while a tuple keeps its
 * positions.
 */
import { mismatch } from "./mismatch.ts";
import { checkRange } from "./number-rules.ts";
import type { Resolver } from "./resolution.ts";

export const array: Resolver = (value, node, options, _strict, descend) => {
  if (!Array.isArray(value)) throw mismatch("array", value, options, node);
  checkRange(value.length, node.meta, "array length", options);
  const result = Array.from(value, (_, index) => descend.member(asRecord(value), index, node.inner, options));
  // Repairing deletes bad items. That leaves holes, which filter() passes over.
  const kept = value.filter(() => true);
  // With a bad middle item in `[1, bad, 3]`, repair leaves a hole at 1. Both results drop that
  // index, even if the item's default had filled it.
  return kept.length === value.length ? [result] : [result.filter((_, index) => index in value), kept];
};

/** Items beyond the declared positions stay as they are. */
export const tuple: Resolver = (value, node, options, strict, descend) => {
  if (!Array.isArray(value)) throw mismatch("array", value, options, node);
  const members = node.list ?? [];
  const result = members.map((member, index) => descend.member(asRecord(value), index, member, options));
  return [strict ? result : [...result, ...value.slice(members.length)]];
};

function asRecord(list: unknown[]): Record<PropertyKey, unknown> {
  return list as unknown as Record<PropertyKey, unknown>;
}

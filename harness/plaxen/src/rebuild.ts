/*
 * Turns a flat table of serialised nodes back into a linked schema.
 */
import { createNode } from "./node.ts";
import type { SchemaNode } from "./node-types.ts";
import type { SerializedNode, SerializedSchema } from "./serialize.ts";

/** Makes new nodes from a serialised schema. Takes data only: whatever code a caller slipped in stays behind. */
export function rebuild({ uid, refs }: SerializedSchema): SchemaNode {
  const bodies = Object.entries(JSON.parse(JSON.stringify(refs)) as Record<string, SerializedNode>);
  // Children are still reference numbers here and are left out. Creating all nodes before linking
  // lets a node refer to a later one, or to itself.
  const nodes = new Map(
    bodies.map(([key, { dict: _dict, inner: _inner, sKey: _sKey, list: _list, ...own }]) => [key, createNode(own)]),
  );
  const find = (reference: number): SchemaNode => {
    const node = nodes.get(String(reference));
    if (!node) throw new TypeError(`serialised schema refers to a node it doesn't hold: ${reference}`);
    return node;
  };
  for (const [key, { dict, inner, sKey, list }] of bodies) {
    const node = find(Number(key));
    if (dict) node.dict = Object.fromEntries(Object.entries(dict).map(([name, field]) => [name, find(field)]));
    if (inner !== undefined) node.inner = find(inner);
    if (sKey !== undefined) node.sKey = find(sKey);
    if (list) node.list = list.map(find);
  }
  // `uid` serves only as the root's key in the table, since `createNode` has given each node a new
  // uid of its own.
  return find(uid);
}

import { lazyTarget } from "./lazy.ts";
import type { NodeFields, SchemaNode } from "./node-types.ts";

/** A schema as JSON: each node once, under its uid; children are written as uids, so they can be shared or recursive. */
export interface SerializedSchema {
  uid: number;
  refs: Record<string, SerializedNode>;
}

export interface SerializedNode extends Omit<Partial<NodeFields>, "dict" | "inner" | "sKey" | "list"> {
  dict?: Record<string, number>;
  inner?: number;
  sKey?: number;
  list?: number[];
}

export function serialize(root: SchemaNode): SerializedSchema {
  const refs: Record<string, SerializedNode> = {};

  function refer(node: SchemaNode): number {
    if (Object.hasOwn(refs, node.uid)) return node.uid;
    if (node.type === "lazy") lazyTarget(node);
    const { dict, inner, sKey, list, ...own } = node;
    // JSON leaves the functions out.
    const body = JSON.parse(JSON.stringify(own)) as SerializedNode;
    refs[node.uid] = body;
    if (dict) body.dict = Object.fromEntries(Object.entries(dict).map(([name, field]) => [name, refer(field)]));
    if (inner) body.inner = refer(inner);
    if (sKey) body.sKey = refer(sKey);
    if (list) body.list = list.map(refer);
    return node.uid;
  }

  return { uid: refer(root), refs };
}

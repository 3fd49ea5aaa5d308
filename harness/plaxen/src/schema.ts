import { arrayBuffer } from "./array-buffer.ts";
import * as builders from "./builders.ts";
import { createNode, isNode, NodeMethods } from "./node.ts";
import type * as types from "./node-types.ts";
import { rebuild } from "./rebuild.ts";
import { resolve } from "./resolve.ts";
import type { SerializedSchema } from "./serialize.ts";
import { ValidationError } from "./validation-error.ts";

type Source = Partial<types.NodeFields> | types.SchemaNode | SerializedSchema;

/** A node from its fields, a shallow copy of a node, or the tree behind a serialised schema. */
function create<T = unknown>(source: Source): Schema<T>;
function create(source: Source): types.SchemaNode {
  return !isNode(source) && "refs" in source ? rebuild(source) : createNode(source);
}
create.prototype = NodeMethods.prototype;

const { constant, func, ...others } = builders;

export const Schema = Object.assign(create as typeof create & (new <T = unknown>(source: Source) => Schema<T>), {
  ...others,
  const: constant,
  function: func,
  arrayBuffer,
  resolve,
  ValidationError,
});

/** `Schema<Value>` says only what the schema resolves to; `Schema<Input, Value>` also what may be written. */
export type Schema<First = unknown, Value = Unstated, Absent = null | undefined> = [Value] extends [Unstated]
  ? types.Schema<unknown, First, Absent>
  : types.Schema<First, Value, Absent>;

declare const unstated: unique symbol;
type Unstated = typeof unstated;

import type { Annotations, NodeFields, SchemaNode } from "./node-types.ts";
import type { ResolveOptions } from "./resolution.ts";
import { copyPlain } from "./plain-values.ts";
import { resolve } from "./resolve.ts";
import { serialize, type SerializedSchema } from "./serialize.ts";
import { simplify } from "./simplify.ts";
import { standardFace, type StandardSchema } from "./standard.ts";
import { typeExpression } from "./text.ts";
import { translate } from "./translate.ts";

/** Both are shared by all copies of this package in a process, so that their nodes can be mixed in one schema. */
const brand = Symbol.for("plaxen");
const counter = Symbol.for("plaxen.uid");
const shared = globalThis as { [counter]?: number };

const FIELDS = [
  "type",
  "dict",
  "inner",
  "sKey",
  "list",
  "bits",
  "value",
  "constructor",
  "callback",
  "preserve",
  "builder",
] as const;

export function isNode(value: unknown): value is SchemaNode {
  return typeof value === "function" && brand in value && value[brand] === true;
}

/** A node is a function with its fields attached, because a schema can be called on a value. */
export function createNode<Node extends SchemaNode>(fields: Partial<NodeFields>): Node {
  const call = (value?: unknown, options?: ResolveOptions): unknown => resolve(value, node, options)[0];
  const node = Object.setPrototypeOf(call, NodeMethods.prototype) as Node;
  for (const field of FIELDS) {
    if (Object.hasOwn(fields, field) && fields[field] !== undefined) Object.assign(node, { [field]: fields[field] });
  }
  node.meta = { ...fields.meta };
  shared[counter] = (shared[counter] ?? 0) + 1;
  return Object.defineProperty(node, "uid", { value: shared[counter] });
}

/** What every node inherits. It is never constructed: `createNode` gives its prototype to a function. */
export abstract class NodeMethods extends Function {
  get [brand](): true {
    return true;
  }

  get "~standard"(): StandardSchema<unknown, unknown> {
    const node = this as unknown as SchemaNode;
    // Callers of a standard interface don't expect their value to be rewritten.
    return standardFace((value) => node.parse(copyPlain(value)));
  }

  parse(this: SchemaNode, value: unknown, options?: ResolveOptions): unknown {
    return resolve(value, this, options)[0];
  }

  annotate(this: SchemaNode, annotations: Annotations): SchemaNode {
    const copy = createNode({ ...this, meta: { ...this.meta, ...annotations } });
    // What a lazy schema has built carries the annotations of that moment: the copy builds its own.
    if (copy.builder) delete copy.inner;
    return copy;
  }

  required(this: SchemaNode): SchemaNode {
    return this.annotate({ required: true });
  }

  default(this: SchemaNode, value: unknown): SchemaNode {
    return this.annotate({ default: value });
  }

  volatile(this: SchemaNode): SchemaNode {
    return this.annotate({ volatile: true });
  }

  loose(this: SchemaNode): SchemaNode {
    return this.annotate({ loose: true });
  }

  min(this: SchemaNode, bound: number): SchemaNode {
    return this.annotate({ min: bound });
  }

  max(this: SchemaNode, bound: number): SchemaNode {
    return this.annotate({ max: bound });
  }

  step(this: SchemaNode, step: number): SchemaNode {
    return this.annotate({ step });
  }

  pattern(this: SchemaNode, { source, flags }: RegExp): SchemaNode {
    return this.annotate({ pattern: { source, flags } });
  }

  role(this: SchemaNode, role: string): SchemaNode {
    return this.annotate({ role });
  }

  description(this: SchemaNode, text: string | Record<string, string>): SchemaNode {
    return this.annotate({ description: text });
  }

  simplify(this: SchemaNode, value: unknown): unknown {
    return simplify(value, this);
  }

  i18n(this: SchemaNode, messages: Record<string, unknown>): SchemaNode {
    return translate(this, messages);
  }

  toJSON(this: SchemaNode): SerializedSchema {
    return serialize(this);
  }

  override toString(this: SchemaNode): string {
    return typeExpression(this);
  }
}

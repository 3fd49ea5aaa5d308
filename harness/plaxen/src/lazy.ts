import type { SchemaNode } from "./node-types.ts";

/** The schema behind a "lazy" node, built on first use. It carries the lazy node's annotations below its own. */
export function lazyTarget(node: SchemaNode): SchemaNode {
  if (node.inner) return node.inner;
  if (!node.builder) throw new TypeError("a lazy schema needs a builder");
  const built = node.builder();
  // The lazy node itself makes the holder of a volatile field.
  const { volatile: _, ...annotations } = node.meta;
  const isPlain = Object.keys(annotations).length === 0;
  node.inner = isPlain ? built : built.annotate({ ...annotations, ...built.meta });
  return node.inner;
}

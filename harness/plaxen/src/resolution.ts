import type { SchemaNode } from "./node-types.ts";

export interface ResolveOptions {
  /** Member keys and list positions that lead from the root to the value. */
  readonly path?: readonly (string | number)[];
  /** Takes bad members out of the input and uses their defaults, instead of failing. */
  readonly autofix?: boolean;
  /** Accepts the value unchanged when it answers true. */
  readonly ignore?: (value: unknown, schema: SchemaNode) => boolean;
  /** Set below the root: the places of the volatile fields have been checked. */
  readonly placesChecked?: boolean;
  /** Set inside a secret: messages must not show the value. */
  readonly secret?: boolean;
}

/** The resolved value and, when the input should be written otherwise, its replacement. */
export type Resolution = [value: unknown, adapted?: unknown];

/** Resolves a value that is neither absent nor null against a node of one type. */
export type Resolver = (
  value: unknown,
  node: SchemaNode,
  options: ResolveOptions,
  strict: boolean,
  descend: Descend,
) => Resolution;

/** How a resolver reaches the nodes below its own. */
export interface Descend {
  resolve(value: unknown, node: SchemaNode | undefined, options: ResolveOptions, strict: boolean): Resolution;
  /** Resolves one member of a record or list, never strictly, and writes its adapted form back. */
  member(
    holder: Record<PropertyKey, unknown>,
    key: string | number,
    node: SchemaNode | undefined,
    options: ResolveOptions,
  ): unknown;
}

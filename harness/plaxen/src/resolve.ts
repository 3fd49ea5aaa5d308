/*
 * Picks the resolver for a node's type and wraps it in the rules common to all types: absence,
 * defaults, `loose`, secrets and volatile holders. `resolve` takes whole values, and resolvers
 * come back through `descend` for what lies below them. `member` handles one place in a record or
 * list, extends the path and writes adapted values into the holder. Input can therefore change in
 * place, while defaults are copied before use.
 */
import { VolatileRef } from "@quorvane-ai/trellon-volatile";
import { intersect, lazy, transform, union } from "./combining-types.ts";
import { array, tuple } from "./list-types.ts";
import type { SchemaNode } from "./node-types.ts";
import { copyPlain, memberOf, setMember } from "./plain-values.ts";
import { dict, object } from "./record-types.ts";
import type { Descend, Resolution, ResolveOptions, Resolver } from "./resolution.ts";
import { any, bitset, boolean, constant, func, is, number, string } from "./single-types.ts";
import { ValidationError } from "./validation-error.ts";
import { checkVolatilePlaces } from "./volatile-places.ts";

const resolvers = new Map<string, Resolver>(
  Object.entries({ any, const: constant, string, number, boolean, function: func, bitset, is })
    .concat(Object.entries({ object, dict, array, tuple }))
    .concat(Object.entries({ union, intersect, transform, lazy })),
);

const descend: Descend = { resolve, member };

/** Checks a value against a schema and fills it in. `strict` drops those of its own members that aren't declared. */
export function resolve(
  value: unknown,
  node: SchemaNode | undefined,
  options: ResolveOptions = {},
  strict = false,
): Resolution {
  if (!node) return [value];
  if (!options.placesChecked) {
    checkVolatilePlaces(node, options.path ?? []);
    options = { ...options, placesChecked: true };
  }
  // The flag travels down with the options, so messages about anything below this node hide their
  // values too.
  if (node.meta.role === "secret") options = { ...options, secret: true };
  const [resolved, adapted] = resolveCurrent(value, node, options, strict);
  const current = node.meta.volatile ? holderOf(resolved, options) : resolved;
  return adapted === undefined ? [current] : [current, adapted];
}

/** The value itself, without the holder around a volatile one. */
function resolveCurrent(value: unknown, node: SchemaNode, options: ResolveOptions, strict: boolean): Resolution {
  // Asked before the check for absence, so it can let even a missing required value through.
  if (options.ignore?.(value, node)) return [value];
  // A lazy node passes null on, because its built target carries the annotations that decide about
  // absence.
  if (value == null && node.type !== "lazy") {
    if (node.meta.required) throw new ValidationError("missing required value", options);
    const fallback = defaultOf(node);
    // Only the resolved value is kept, so an adapted form of the default never reaches the input.
    return [fallback == null ? value : resolvePresent(fallback, node, options, strict)[0]];
  }
  return resolvePresent(value, node, options, strict);
}

function resolvePresent(value: unknown, node: SchemaNode, options: ResolveOptions, strict: boolean): Resolution {
  const resolver = resolvers.get(node.type);
  if (!resolver) throw new ValidationError(`unsupported type "${node.type}"`, options);
  try {
    return resolver(value, node, options, strict, descend);
  } catch (error) {
    if (!node.meta.loose) throw error;
    return [replacementOf(node, options, strict)];
  }
}

/** What stands in for a bad value: the default, filled in like any other value. */
function replacementOf(node: SchemaNode, options: ResolveOptions, strict: boolean): unknown {
  const fallback = defaultOf(node);
  if (fallback == null) return fallback;
  try {
    // Calls the resolver directly: on a loose node `resolvePresent` would catch a bad default's
    // error and come back here without end.
    return resolvers.get(node.type)?.(fallback, node, options, strict, descend)[0];
  } catch {
    // A default may lie outside its own schema, as a mark for "not set".
    return defaultOf(node);
  }
}

/** A copy of the default, which an intersection without one takes from its first member. */
function defaultOf(node: SchemaNode | undefined): unknown {
  let source = node;
  while (source?.type === "intersect" && source.meta.default == null) source = source.list?.[0];
  return copyPlain(source?.meta.default);
}

function holderOf(value: unknown, options: ResolveOptions): VolatileRef {
  try {
    return new VolatileRef(value);
  } catch (error) {
    throw new ValidationError(error instanceof Error ? error.message : String(error), options);
  }
}

function member(
  holder: Record<PropertyKey, unknown>,
  key: string | number,
  node: SchemaNode | undefined,
  options: ResolveOptions,
): unknown {
  const value = memberOf(holder, key);
  const at = { ...options, path: [...(options.path ?? []), key] };
  try {
    const [resolved, adapted] = resolve(value, node, at);
    if (adapted !== undefined && adapted !== value) setMember(holder, key, adapted);
    return resolved;
  } catch (error) {
    if (!options.autofix) throw error;
    // The innermost member fails first: for records `{ a: { b, c } }` with a bad `b`, only `b` is
    // deleted and `a` resolves on with `c`.
    delete holder[key];
    const replacement = node && replacementOf(node, at, false);
    // `replacementOf` doesn't pass through `resolve`, so the holder has to be added here.
    return node?.meta.volatile ? holderOf(replacement, at) : replacement;
  }
}

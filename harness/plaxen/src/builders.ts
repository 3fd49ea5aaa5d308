import type { Resolved, Schema, SchemaNode } from "./node-types.ts";
import { createNode, isNode } from "./node.ts";
import type { ResolveOptions } from "./resolution.ts";
import { textOf } from "./text.ts";

type Literal = string | number | boolean;
type Input<Node extends SchemaNode> = Parameters<Node["default"]>[0];
/** What a value that is there resolves to. */
type Present<Node extends SchemaNode> = Resolved<ReturnType<Node["required"]>>;

/** What may be written at the place of a member. */
type MemberInput<Node extends SchemaNode> = Input<Node> | null | undefined;

type Fields = Record<string, SchemaNode>;
type OptionalKey<F extends Fields> = { [K in keyof F]: undefined extends Resolved<F[K]> ? K : never }[keyof F];
type Flat<T> = { [K in keyof T]: T[K] };
type FieldValues<F extends Fields> = Flat<
  { [K in Exclude<keyof F, OptionalKey<F>>]: Resolved<F[K]> } & { [K in OptionalKey<F>]?: Resolved<F[K]> }
>;
type FieldInputs<F extends Fields> = { [K in keyof F]?: MemberInput<F[K]> };

type ChoiceInput<M> = M extends SchemaNode ? Input<M> : M;
type ChoiceValue<M> = M extends SchemaNode ? Present<M> : M;
type AllInputs<M> = M extends readonly [infer N extends SchemaNode, ...infer Rest]
  ? Input<N> & AllInputs<Rest>
  : unknown;
type AllValues<M> = M extends readonly [infer N extends SchemaNode, ...infer Rest]
  ? Present<N> & AllValues<Rest>
  : unknown;

type Class<T> = abstract new (...args: never) => T;

/** Accepts every value. */
export const any = (): Schema => createNode({ type: "any" });

/** Accepts one value; records and lists are compared by content. */
export const constant = <const T>(value: T): Schema<T> => createNode({ type: "const", value });

export const string = (): Schema<string> => createNode({ type: "string" });
export const number = (): Schema<number> => createNode({ type: "number" });
export const natural = (): Schema<number> => number().step(1).min(0);
export const boolean = (): Schema<boolean> => createNode({ type: "boolean" });
export const func = (): Schema<(...args: unknown[]) => unknown> => createNode({ type: "function" });

/** An instance of a class, given itself or by name. */
export function is<T>(type: Class<T>): Schema<T>;
export function is(typeName: string): Schema;
export function is(type: Class<unknown> | string): Schema {
  return createNode({ type: "is", constructor: type });
}

/** A set of named flags, written as a number or as a list of names; resolves to the number. */
export const bitset = <Name extends string>(bits: Record<Name, number>): Schema<number | Name[], number> =>
  createNode({ type: "bitset", bits });

/** A record with declared fields. A field may be absent or null unless its schema is `required()` or has a default. */
export const object = <F extends Fields>(fields: F): Schema<FieldInputs<F>, FieldValues<F>> =>
  createNode({ type: "object", dict: fields });

/** A record with free keys. Values may be null unless their schema is `required()` or has a default. */
export const dict = <Node extends SchemaNode>(
  inner: Node,
  key: SchemaNode = string(),
): Schema<Record<string, MemberInput<Node>>, Record<string, Resolved<Node>>> =>
  createNode({ type: "dict", inner, sKey: key });

/** A list. Items may be null unless their schema is `required()` or has a default. */
export const array = <Node extends SchemaNode>(inner: Node): Schema<MemberInput<Node>[], Resolved<Node>[]> =>
  createNode({ type: "array", inner });

/** A list with a schema for each position. */
export const tuple = <const M extends readonly SchemaNode[]>(
  members: M,
): Schema<{ -readonly [K in keyof M]: MemberInput<M[K]> }, { -readonly [K in keyof M]: Resolved<M[K]> }> =>
  createNode({ type: "tuple", list: [...members] });

/** The first member that accepts the value. A text, number or boolean stands for itself. */
export const union = <const M extends readonly (SchemaNode | Literal)[]>(
  members: M,
): Schema<ChoiceInput<M[number]>, ChoiceValue<M[number]>> => createNode({ type: "union", list: members.map(from) });

/** All members at once; their records are merged. */
export const intersect = <const M extends readonly SchemaNode[]>(members: M): Schema<AllInputs<M>, AllValues<M>> =>
  createNode({ type: "intersect", list: [...members] });

/** Resolves `inner` and maps the result. With `preserve` the input stays exactly as it was written. */
export const transform = <Node extends SchemaNode, T>(
  inner: Node,
  callback: (value: Present<Node>, options: ResolveOptions) => T,
  preserve = false,
): Schema<Input<Node>, T> => createNode({ type: "transform", inner, callback, preserve });

/** A schema built on first use, so that it can refer to itself. */
export const lazy = <Node extends SchemaNode>(builder: () => Node): Node => createNode({ type: "lazy", builder });

/** The schema that a value or type stands for. */
export function from(source: null | undefined): Schema;
export function from<T extends Literal>(value: T): Schema<T, T, never>;
export function from<Node extends SchemaNode>(node: Node): Node;
export function from(type: StringConstructor): Schema<string, string, never>;
export function from(type: NumberConstructor): Schema<number, number, never>;
export function from(type: BooleanConstructor): Schema<boolean, boolean, never>;
export function from<T>(type: Class<T>): Schema<T, T, never>;
export function from(source: unknown): SchemaNode;
export function from(source: unknown): SchemaNode {
  if (source == null) return any();
  if (isNode(source)) return source;
  if (typeof source === "string" || typeof source === "number" || typeof source === "boolean") {
    return constant(source).required();
  }
  if (source === String) return string().required();
  if (source === Number) return number().required();
  if (source === Boolean) return boolean().required();
  if (source === Function) return func().required();
  if (isClass(source)) return is(source).required();
  throw new TypeError(`cannot infer schema from ${textOf(source)}`);
}

/** Arrow functions and methods have no prototype to be an instance of. */
function isClass(value: unknown): value is Class<unknown> {
  return typeof value === "function" && typeof value.prototype === "object";
}

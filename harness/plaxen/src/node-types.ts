import type { VolatileRef } from "@quorvane-ai/trellon-volatile";
import type { ResolveOptions } from "./resolution.ts";
import type { SerializedSchema } from "./serialize.ts";
import type { StandardSchema } from "./standard.ts";

export interface Annotations {
  /** Used when the value is absent or null. */
  default?: unknown;
  /** Absence is an error. */
  required?: boolean;
  /** A value that doesn't fit yields the default instead of an error. */
  loose?: boolean;
  /** The field resolves to a holder whose value can change under a running plugin. */
  volatile?: boolean;
  /** Text, or texts by locale with the untranslated one under "". */
  description?: string | Record<string, string>;
  /** How the value is meant: "secret" keeps it out of messages and forms. */
  role?: string;
  pattern?: { source: string; flags: string };
  /** Bounds of a number, or of the length of a text or list. */
  min?: number;
  max?: number;
  /** Numbers must lie a multiple of it away from `min`, or from 0. */
  step?: number;
}

/** The fields that describe a node; which ones it has depends on its type. */
export interface NodeFields {
  type: string;
  meta: Annotations;
  /** The fields of an "object". */
  dict?: Record<string, SchemaNode>;
  /** The single child: items, values, what a transform starts from, or what a "lazy" node has built. */
  inner?: SchemaNode;
  /** The key schema of a "dict". */
  sKey?: SchemaNode;
  /** The members of a "union", "intersect" or "tuple". */
  list?: SchemaNode[];
  /** The flags of a "bitset". */
  bits?: Record<string, number>;
  /** The value of a "const". */
  value?: unknown;
  /** The class that an "is" node asks for, or its name. Other nodes only inherit this member. */
  constructor: Function | string;
  callback?: (value: never, options: ResolveOptions) => unknown;
  /** Whether a "transform" leaves the input as it was written. */
  preserve?: boolean;
  builder?: () => SchemaNode;
}

/**
 * A schema. `Input` is what may be written, `Value` what a present value resolves to, and `Absent` what an absent one
 * does: it is `never` once the schema is required or has a default.
 */
export interface Schema<Input = unknown, Value = Input, Absent = null | undefined> extends NodeFields {
  readonly uid: number;
  readonly "~standard": StandardSchema<Input, Value | Absent>;

  /** The resolved value; throws a `ValidationError` when `value` doesn't fit. Writes adapted members into `value`. */
  (value?: unknown, options?: ResolveOptions): Value | Absent;
  parse(value: unknown, options?: ResolveOptions): Value | Absent;

  required(): Schema<Input, Value, never>;
  default(value: Input): Schema<Input, Value, never>;
  /** Makes the field a holder that is read with `get()` at each use. Comes last in the chain. */
  volatile(): Schema<Input, VolatileRef<Value | Absent>, never>;
  loose(): this;
  min(bound: number): this;
  max(bound: number): this;
  step(step: number): this;
  pattern(expression: RegExp): this;
  role(role: string): this;
  description(text: string | Record<string, string>): this;
  /** A copy with these annotations laid over its own. */
  annotate(annotations: Annotations): this;

  /** The smallest form of a resolved value that resolves to the same again. */
  simplify(value: unknown): unknown;
  /** A copy whose descriptions carry translations, given by locale. */
  i18n(messages: Record<string, unknown>): this;
  toJSON(): SerializedSchema;
  /** The type expression that messages show. */
  toString(): string;
}

/** Any schema, whatever it resolves to. */
export type SchemaNode = Schema<unknown, unknown, unknown>;

/** What a schema resolves to: `type Config = Resolved<typeof Config>`. */
export type Resolved<Node extends SchemaNode> = ReturnType<Node["parse"]>;

/*
 * Supplies schemas, each in a tuple with values picked to lie on both sides of its limits. The
 * projector test takes the first element as the schema, pools the remaining ones of all cases, and
 * tries every schema with the whole pool, so a value added to one case is a probe for the others
 * too. For "number in steps", 2 and 12 are the ends, 5 falls between two steps and 14 is past the
 * maximum. Values must be JSON, since a validator for JSON Schema judges them as well. The keys
 * only name the case in failure messages.
 */
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";

/**
 * The shape that `tree` describes, written by hand because a type can't be inferred from a schema
 * that refers to itself. The last case checks its value against it with `satisfies`, so a change
 * here must be made in `tree` too.
 */
interface Tree {
  name: string;
  /**
   * Optional, so that a leaf can leave it out: `{ name: "a" }` is a complete tree.
   */
  children?: Tree[];
}
/**
 * The annotation is needed because the initializer mentions `tree`, which leaves TypeScript
 * nothing to infer from. The arrow function is needed at run time: `tree` is read only when the
 * lazy schema is resolved, while naming it directly would throw, as the constant has no value yet.
 * As `name` is required at every depth, `{ name: "a", children: [{ name: "b", children: [{}] }] }`
 * fails two levels down, which shows that the recursion is followed.
 */
const tree: SchemaNode = Schema.object({
  name: Schema.string().required(),
  children: Schema.array(Schema.lazy(() => tree)),
});

/** Schemas with the values at their edges. Every schema is tried with the values of all. */
export const CASES: Readonly<Record<string, readonly [schema: SchemaNode, ...values: unknown[]]>> = {
  any: [Schema.any()],
  "any, required": [Schema.any().required()],
  string: [Schema.string(), "", "a", "12"],
  "string with a bad default": [Schema.string().default(5 as never)],
  "string with a length": [Schema.string().required().min(2).max(3), "ab", "abc", "abcd"],
  "string with a pattern": [Schema.string().pattern(/^[a-z]+-?$/), "ab-", "a-b"],
  "string, loose": [Schema.string().loose()],
  number: [Schema.number(), 0, 1.5, -1e300],
  "number in a range": [Schema.number().min(-1).max(2.5), -1, -1.1, 2.5, 2.6],
  natural: [Schema.natural(), 3, -3, 1.5],
  "number in steps": [Schema.number().min(2).max(12).step(2), 2, 4, 5, 12, 14],
  boolean: [Schema.boolean().required(), true, false],
  function: [Schema.function()],
  "function, required": [Schema.function().required()],
  const: [Schema.const("a")],
  "const list": [Schema.const([1, "a", null]).required(), [1, "a", null], [1, "a"], [1, "a", 2], []],
  "const record": [
    Schema.const({ a: 1, b: null }),
    { a: 1 },
    { a: 1, b: null },
    { a: 1, b: 2 },
    { a: 1, c: null },
    { b: null },
  ],
  "const null": [Schema.const(null)],
  "instance of a class": [Schema.is(Array)],
  "instance by name": [Schema.is("Object").required()],
  "instance that JSON lacks": [Schema.is(Date)],
  bitset: [Schema.bitset({ read: 1, write: 2 }), 3, ["read"], ["read", "other"], ["read", 1], [null]],
  object: [
    Schema.object({ a: Schema.string().required(), b: Schema.number(), c: Schema.number().default(1) }),
    {},
    { a: "x" },
    { a: null },
    { a: "x", b: null, c: null, d: 1 },
    { a: "x", b: "x" },
  ],
  "object, filled in": [Schema.object({ a: Schema.natural().default(1) }).default({}), { a: -1 }],
  "object that can't be left out": [Schema.object({ a: Schema.string().required() }).default({})],
  "object with secrets": [Schema.object({ token: Schema.string().role("secret").default("x").volatile() })],
  dict: [Schema.dict(Schema.natural().required()), { a: 1 }, { a: null }, { a: "x" }],
  "dict with keys": [Schema.dict(Schema.any(), Schema.string().pattern(/^k/)), { k: 1 }, { k: 1, a: 1 }, { k: null }],
  array: [Schema.array(Schema.string()), ["a", null], ["a", 1]],
  "array with a length": [Schema.array(Schema.any()).min(1).max(2), [1], [1, 2], [1, 2, 3]],
  tuple: [
    Schema.tuple([Schema.string(), Schema.number().required(), Schema.boolean()]),
    ["a"],
    ["a", 1],
    [null, 1, null, "more"],
    ["a", 1, 1],
  ],
  union: [Schema.union(["a", 1, Schema.object({ a: Schema.string() })]).required(), { a: "x" }, { a: 1 }],
  "union of nothing": [Schema.union([])],
  intersect: [
    Schema.intersect([
      Schema.object({ kind: Schema.string().required() }),
      Schema.union([
        Schema.object({ kind: Schema.const("a").required(), size: Schema.number().required() }),
        Schema.object({ kind: Schema.const("b").required() }),
      ]),
      Schema.union([Schema.object({ size: Schema.natural() }), Schema.object({ other: Schema.const(1).required() })]),
    ]),
    { kind: "a" },
    { kind: "a", size: 1 },
    { kind: "a", size: -1 },
    { kind: "a", size: -1, other: 1 },
    { kind: "b" },
    { kind: "b", size: "x" },
  ],
  "intersect with free members": [
    Schema.intersect([Schema.dict(Schema.number()), Schema.object({ a: Schema.natural() })]),
    { a: 1, b: -2 },
    { a: -1 },
    { b: "x" },
  ],
  transform: [Schema.transform(Schema.string(), (text) => text.length), "abc"],
  recursive: [
    tree,
    { name: "a" },
    { name: "a", children: [{ name: "b", children: [{}] }] },
    { name: "a", children: [null] },
  ],
  "lazy, loose": [Schema.lazy(() => Schema.string().required().loose()).loose()],
  "recursive, required": [Schema.lazy(() => tree).required(), { name: "a", children: [] } satisfies Tree],
};

/*
 * Tries the helpers behind the projection one at a time on small literal inputs: pattern
 * portability, constants, null handling, annotations, volatile places and include patches. The
 * tests share no state. Generated schemas are compared whole where possible, so a keyword too many
 * fails as surely as a missing one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";
import {
  constant,
  createPatternCheck,
  includePatches,
  type JsonSchema,
  jsonValue,
  nullable,
  validateVolatilePlacement,
} from "../src/index.ts";

test("a pattern is portable when unicode mode doesn't change what it matches", async () => {
  const isPortable = await createPatternCheck();
  const portable = [
    "^[a-z0-9-]+$",
    "^.*$",
    "^a[^/]*$",
    ".",
    "\\S",
    "^\\d{2,3}|x$",
    "\\bfoo\\b",
    "[\\u0041-\\u0043\\n]",
  ];
  const others = [
    "^.*-.*$",
    "\\bfoo.*",
    "^(a|b)$",
    "^.$",
    "^.{2,}$",
    "[",
    "\\-",
    "\\u{61}",
    "😀",
    "[\\ud7ff-\\ue000]",
    "[\\D]",
    "(?=a)",
    "\\p{L}",
  ];
  for (const source of portable) assert.equal(isPortable(source), true, source);
  for (const source of others) assert.equal(isPortable(source), false, source);
  // The group refused above passes with "u", because the pattern is then in unicode mode to begin
  // with. JSON Schema's `pattern` has no place for the other flags.
  assert.deepEqual(
    ["u", "i", "g"].map((flags) => isPortable("^(a|b)$", flags)),
    [true, false, false],
  );
  assert.equal(isPortable("[", "u"), false);
});

test("constants become exact constraints", () => {
  assert.deepEqual(
    constant([1, "a"], () => assert.fail()),
    { type: "array", minItems: 2, maxItems: 2, items: false, prefixItems: [{ const: 1 }, { const: "a" }] },
  );
  // JSON Schema wants at least one item in `prefixItems`, so an empty list has to do without it.
  assert.deepEqual(
    constant([], () => assert.fail()),
    { type: "array", minItems: 0, maxItems: 0, items: false },
  );
  let comparisons = 0;
  const { patternProperties, ...record } = constant({ a: 1, b: null }, () => (comparisons += 1)) as Exclude<
    JsonSchema,
    boolean
  >;
  // A null member counts like a missing one. So `b` isn't required, and names other than `a` and
  // `b` may come as long as they hold null.
  assert.deepEqual(record, {
    type: "object",
    properties: { a: { const: 1 }, b: { const: null } },
    additionalProperties: { type: "null" },
    required: ["a"],
  });
  assert.ok(Object.keys(patternProperties ?? {}).every((source) => new RegExp(source, "u").test("toString")));
  assert.equal(comparisons, 1);
});

test("null is accepted or refused, and nothing else changes", () => {
  // Each case is a schema, whether null is to be accepted, and the result. A `type` is extended or
  // cut down itself, other schemas get a wrapper or a `not`, and taking null from `{ type: "null"
  // }` leaves `false`.
  const cases: [JsonSchema, boolean, JsonSchema][] = [
    [true, true, true],
    [false, true, { type: "null" }],
    [true, false, { not: { type: "null" } }],
    [{ const: 1 }, true, { anyOf: [{ const: 1 }, { type: "null" }] }],
    [{ const: 1 }, false, { const: 1, not: { type: "null" } }],
    [{ type: ["string", "null"] }, false, { type: "string" }],
    [{ type: "null" }, false, false],
    [{ type: "string" }, true, { type: ["string", "null"] }],
    [{ type: ["string", "null"] }, true, { type: ["string", "null"] }],
  ];
  for (const [schema, accepts, expected] of cases) assert.deepEqual(nullable(schema, accepts), expected);
});

test("annotations are JSON", () => {
  const cyclic: unknown[] = [];
  cyclic.push(cyclic);
  // Standing twice in a list is no cycle, only standing inside itself is. The second argument of
  // `jsonValue` lets the undefined member become null; without it, the same value throws.
  const shared = { a: undefined };
  assert.deepEqual(jsonValue([shared, shared], true), [{ a: null }, { a: null }]);
  assert.throws(() => jsonValue(shared), /is not JSON-compatible/);
  assert.throws(() => jsonValue(Infinity), /is not JSON-compatible/);
  assert.throws(() => jsonValue(cyclic), /contains a cycle/);
});

test("a volatile field has a fixed place", () => {
  const volatile = Schema.string().volatile();
  validateVolatilePlacement(Schema.object({ a: Schema.object({ b: volatile }) }), "config");
  // The expected paths use the words from `SEGMENTS`, such as "inner" for list items. In the last
  // case the place is fixed, but the object around it is volatile itself.
  const cases: [SchemaNode, string][] = [
    [Schema.object({ a: Schema.array(volatile) }), "config/a/inner"],
    [Schema.union([volatile]), "config/0"],
    [Schema.dict(Schema.any(), volatile), "config/keys"],
    [Schema.object({ a: Schema.object({ b: volatile }).volatile() }), "config/a/b"],
  ];
  for (const [schema, path] of cases) {
    const message = `${path}: volatile fields require a fixed object path without an enclosing volatile field`;
    assert.throws(() => validateVolatilePlacement(schema, "config"), { message });
  }
});

test("the patches of an include are read as they are written", () => {
  const patches = [{ id: "a", config: { __jsExpr: "1" } }, { insert: [{ name: "x" }] }];
  // Strict equality on an array is identity, so this also rules out a copy.
  assert.equal(includePatches(patches), patches);
  assert.equal(includePatches(undefined), undefined);
  // The same kind of expression is accepted above as a patch's `config`. It can't replace the list
  // or a whole patch.
  const expression = { __jsExpr: "[]" };
  for (const value of [expression, [expression], [1], [{ id: 5 }], [{ insert: [{ name: 1 }] }], [{ group: "yes" }]]) {
    assert.throws(() => includePatches(value), /must be/, JSON.stringify(value));
  }
});

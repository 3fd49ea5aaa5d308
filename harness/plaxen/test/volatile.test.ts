/*
 * Covers volatile fields from two sides: what a resolved one holds, and where in a schema one may
 * stand. The first test reads values through the holder's get(), the second expects misplaced
 * fields to be refused with the path at which they sit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { VolatileRef } from "@quorvane-ai/trellon-volatile";
import { Schema, type SchemaNode } from "../src/index.ts";

test("a volatile field resolves to a holder of its frozen value, also when it is absent or repaired", () => {
  const names = Schema.array(Schema.string()).default(["a"]).volatile();
  const schema = Schema.object({ deep: Schema.object({ names }) }).required();
  const held = (value: { deep?: { names: VolatileRef } | null }): unknown => value.deep?.names.get();
  assert.deepEqual(held(schema({ deep: { names: ["b"] } })), ["b"]);
  assert.deepEqual(held(schema({ deep: {} })), ["a"]);
  // 5 is no array, so autofix falls back to the default and the holder gives ["a"].
  assert.deepEqual(held(schema({ deep: { names: 5 } }, { autofix: true })), ["a"]);
  assert.ok(Object.isFrozen(held(schema({ deep: {} }))));
  assert.throws(() => Schema.object({ at: Schema.any().volatile() })({ at: new Date() }), {
    message: "$.at volatile config objects must be plain objects or arrays",
  });
});

test("a volatile field sits at the end of a chain of object fields only", () => {
  const field = Schema.object({ a: Schema.number().volatile() });
  const misplaced: [SchemaNode, string][] = [
    [Schema.array(field), "$.*.a"],
    [Schema.dict(field), "$.*.a"],
    [Schema.dict(Schema.any(), Schema.string().volatile()), "$.<key>"],
    [Schema.object({ u: Schema.union(["x", field]) }), "$.u[1].a"],
    [Schema.object({ o: field.volatile() }), "$.o.a"],
    [Schema.lazy(() => field), "$.*.a"],
  ];
  for (const [schema, place] of misplaced) {
    // Even the array schema is called with {}, so getting this message shows that the placement is
    // checked before the value's own type.
    const message = `${place} volatile fields require a fixed object path without an enclosing volatile field`;
    // The second time a lazy schema is already built.
    for (const value of [{}, {}]) assert.throws(() => schema(value), { message });
  }
  // Here the lazy schema itself is the volatile field, directly under an object, so its path is
  // fixed.
  const lazy = Schema.object({ size: Schema.lazy(() => Schema.number()).volatile() }).required();
  for (const value of [{ size: 1 }, { size: 1 }]) assert.equal(lazy(value).size.get(), 1);
});

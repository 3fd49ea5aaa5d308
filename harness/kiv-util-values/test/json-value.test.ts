/*
 * Puts lossless values, lossy ones and awkward structures through `snapshotJsonValue`, and most of
 * them through `isJsonValue`, which rests on it. Accepted values are compared with what JSON text
 * gives back; refused ones must give undefined. The tests share the fixtures below and leave them
 * unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runInNewContext } from "node:vm";
import { isJsonValue, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";

/**
 * Far above the 100 elements at which the check for named members changes its method. Each call
 * builds a new list, because two cases alter theirs.
 */
const longList = (): number[] => Array.from({ length: 5000 }, (_, index) => index);
const shared = { deep: [1, { a: null }] };
const cyclic: unknown[] = [];
cyclic.push({ back: cyclic });
/**
 * `snapshotJsonValue` catches the error of `assert.fail`, so reading this member leads to
 * undefined and not to a failed test.
 */
const throwing = Object.defineProperty({}, "a", { enumerable: true, get: () => assert.fail("unreadable") });

test("lossless values are copied whole and share nothing with the copy", () => {
  // `shared` stands twice in one value without being a cycle: it leaves the path once it has been
  // copied.
  const values: unknown[] = [
    null,
    "",
    0,
    { a: [true, "中", -1.5], b: {} },
    { left: shared, right: shared },
    longList(),
    Object.assign(Object.create(null), { a: 1 }),
    runInNewContext("({ list: [1, { a: 2 }] })"),
  ];
  for (const value of values) {
    const copy: unknown = snapshotJsonValue(value);
    assert.deepEqual(copy, JSON.parse(JSON.stringify(value)));
    assert.ok(isJsonValue(value));
  }
  const copy = snapshotJsonValue({ shared });
  assert.notEqual(copy?.shared, shared);
  assert.notEqual(copy?.shared.deep, shared.deep);
});

test("anything that JSON would drop or change is refused", () => {
  // The class named `Object` has the right name but not the built-in's source text. The short list
  // with a hole has length 3 but only three own keys, `length` included, where four are needed.
  const refused: Record<string, unknown> = {
    "negative zero": -0,
    NaN: Number.NaN,
    infinity: [Infinity],
    absent: undefined,
    "an absent member": { a: undefined },
    "a big integer": 1n,
    "a function": { a: () => 1 },
    "a date": new Date(0),
    "a map": new Map(),
    bytes: new Uint8Array(2),
    "a subtype of list": new (class extends Array {})(),
    "a class named like the plain record": new (class Object {})(),
    "a hole": Object.assign([1], { 2: 3 }),
    "a hole in a long list": Object.assign(longList(), { length: 5001 }),
    "a named member": Object.assign([1], { extra: 2 }),
    "a named member in a long list": Object.assign(longList(), { extra: 2 }),
    "a hidden member": Object.defineProperty({}, "a", { value: 1 }),
    "a symbol member": { [Symbol("a")]: 1 },
    "a cycle": cyclic,
    "a member that throws": throwing,
  };
  for (const [name, value] of Object.entries(refused)) {
    assert.equal(snapshotJsonValue(value), undefined, name);
    assert.equal(isJsonValue(value), false, name);
  }
});

test("a key named __proto__ is an ordinary member", () => {
  const value: unknown = JSON.parse('{"__proto__":{"admin":true},"a":1}');
  const copy = snapshotJsonValue(value);
  assert.equal(JSON.stringify(copy), '{"__proto__":{"admin":true},"a":1}');
  assert.equal(Object.getPrototypeOf(copy), Object.prototype);
});

test("nesting far deeper than calls can go is fine", () => {
  let value: unknown[] = [];
  for (let depth = 0; depth < 200_000; depth += 1) value = [value];
  assert.ok(isJsonValue(value));
});

test("an accessor that changes its answer can't put a function into a snapshot", () => {
  let reads = 0;
  const value = {
    get a() {
      reads += 1;
      return reads === 1 ? 1 : () => "late";
    },
  };
  // One snapshot reads the member once and gets 1. The next makes the second read, gets the
  // function and is refused.
  assert.deepEqual(snapshotJsonValue(value), { a: 1 });
  assert.equal(snapshotJsonValue(value), undefined);
});

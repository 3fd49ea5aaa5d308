/*
 * Tests what calling a schema does with its input: what it refuses and with which message, how it
 * fills in defaults, and what it writes back. Many tests are tables of schema and input run by one
 * loop. Resolution may adapt or repair the object it is given, so several tests look at the input
 * afterwards or resolve it a second time. The last ones turn to byte buffers, inferred schemas and
 * the Standard Schema interface.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema, type SchemaNode } from "../src/index.ts";

/**
 * The pair tests `is` in both directions: a Socket is refused where a TlsSocket is wanted, while a
 * TlsSocket passes for the name "Socket".
 */
class Socket {}
class TlsSocket extends Socket {}

test("a value that doesn't fit is refused with its place and the reason", () => {
  // Null counts as absent, hence "missing required value" and not a type mismatch. For steps, 0.35
  // lies between the third and fourth multiple of 0.1. The last row fails because its two members
  // resolve to 1 and 2, which can't be merged.
  const cases: [SchemaNode, unknown, string][] = [
    [Schema.string(), 1, "expected string but got 1"],
    [Schema.string().required(), null, "missing required value"],
    [Schema.string().pattern(/^a+$/i), "b", "expect string to match regexp /^a+$/i"],
    [Schema.string().max(2), "abc", "expected string length <= 2 but got 3"],
    [Schema.number(), NaN, "expected number but got NaN"],
    [Schema.number().min(1), 0, "expected number >= 1 but got 0"],
    [Schema.number().step(0.1), 0.35, "expected number multiple of 0.1 but got 0.35"],
    [Schema.number().step(0.1), 1.15, "expected number multiple of 0.1 but got 1.15"],
    [Schema.natural(), 1.5, "expected number multiple of 1 but got 1.5"],
    [Schema.boolean(), "yes", "expected boolean but got yes"],
    [Schema.const("a"), "b", 'expected "a" but got b'],
    [Schema.is(TlsSocket), new Socket(), "expected TlsSocket but got Socket"],
    [Schema.bitset({ read: 1 }), ["read", 2], "expected string but got 2"],
    [Schema.object({}), [1], "expected object but got array"],
    [Schema.array(Schema.any()).min(2), [1], "expected array length >= 2 but got 1"],
    [Schema.dict(Schema.any(), Schema.string().max(1)), { long: 1 }, "expected string length <= 1 but got 4"],
    [
      Schema.object({ opts: Schema.object({ a: Schema.any().required() }) }),
      { opts: {} },
      "$.opts.a missing required value",
    ],
    [
      Schema.object({ ports: Schema.array(Schema.number()) }),
      { ports: [1, "x"] },
      "$.ports[1] expected number but got x",
    ],
    [Schema.union(["a", Schema.number()]), { b: 1 }, 'expected "a" | number but got {"b":1}'],
    [Schema.intersect([Schema.any(), Schema.transform(Schema.any(), () => 2)]), 1, "expected any & any but got 1"],
  ];
  for (const [schema, value, message] of cases) {
    // The expected message is also the assertion's own text, so a failing row can be told from the
    // others.
    assert.throws(() => schema(value), { name: "ValidationError", message }, message);
  }
});

test("values that fit", () => {
  // In floating point 0.3 / 0.1 gives 2.9999999999999996, so the step rule has to allow for
  // rounding. A required field matters only once its object is there: `{}` passes here, though `{
  // opts: {} }` is refused above. Fields called `toString` and `constructor` must read as absent,
  // not as the functions that each object inherits.
  const cases: [SchemaNode, unknown][] = [
    [Schema.number().step(0.1), 0.3],
    [Schema.number().step(0.01).min(-0.05), 1.1],
    [Schema.number().step(0.1), -0.7],
    [Schema.string().pattern(/a/g), "a"],
    [Schema.string().pattern(/a/g), "a"],
    [Schema.is("Socket"), new TlsSocket()],
    [Schema.const({ a: [1] }), { a: [1] }],
    [Schema.object({ opts: Schema.object({ a: Schema.any().required() }) }), {}],
    [Schema.object({ toString: Schema.string(), constructor: Schema.string() }), {}],
    [Schema.any(), null],
  ];
  for (const [schema, value] of cases) assert.deepEqual(schema(value), value);
});

test("every way to a default hands out a copy of it, filled in", () => {
  const server = Schema.object({ hosts: Schema.array(Schema.string()), port: Schema.number().default(80) });
  // The preset leaves out `port`, so a result with 80 shows that the default was itself resolved
  // and not just copied.
  const preset = { hosts: ["a"] };
  const filled = { hosts: ["a"], port: 80 };
  const field = Schema.object({ server: server.default(preset) }).required();
  const cases: [string, () => unknown][] = [
    ["absent", () => field({}).server],
    ["null", () => field({ server: null }).server],
    ["loose", () => server.default(preset).loose()(5)],
    ["autofix", () => field({ server: 5 }, { autofix: true }).server],
    ["first member of an intersection", () => Schema.intersect([server.default(preset)])()],
  ];
  for (const [way, resolved] of cases) {
    const value = resolved() as typeof filled;
    assert.deepEqual(value, filled, way);
    // Changes one result and resolves again: if the default were handed out itself, "b" would turn
    // up in the next one.
    value.hosts.push("b");
    assert.deepEqual(resolved(), filled, way);
  }
});

test("repairing takes bad members out of the input, so that it resolves without repair afterwards", () => {
  const schema = Schema.object({
    port: Schema.number().default(80),
    names: Schema.array(Schema.string().required()),
    limits: Schema.dict(Schema.number().required()),
  });
  const input = { port: "x", names: ["a", 1, "b"], limits: { a: 1, b: "x" } };
  // The bad port gives way to its default, and the bad list item and dict entry are taken out.
  const repaired = schema(input, { autofix: true });
  assert.deepEqual(repaired, { port: 80, names: ["a", "b"], limits: { a: 1 } });
  // Passes without `autofix` only because the call before changed `input` itself, so the order of
  // the two matters.
  assert.deepEqual(schema(input), repaired);
});

test("adapted input resolves to the same value again", () => {
  // The default 2 matters below: a flag equal to it is not rewritten as names.
  const flags = Schema.bitset({ read: 1, write: 2, all: 3 }).default(2);
  const schema = Schema.object({
    flags: Schema.dict(flags),
    byName: Schema.dict(
      Schema.number(),
      Schema.transform(Schema.string(), (key) => String.fromCharCode(key.charCodeAt(0) & ~32)),
    ),
    time: Schema.transform(Schema.number(), (seconds) => seconds * 1000),
  });
  // In the input, `some` turns from 1 into `["read"]`, `same` equals the default and stays, and
  // `unnamed` stays because 9 contains the bit 8, which has no name. The unknown name "other" adds
  // nothing, so `names` resolves to 2.
  const input = { flags: { some: 1, same: 2, unnamed: 9, names: ["write", "other"] }, byName: { a: 1, b: 2 }, time: 5 };
  const written = structuredClone(input);
  const first = schema(input);
  assert.deepEqual(first, { flags: { some: 1, same: 2, unnamed: 9, names: 2 }, byName: { A: 1, B: 2 }, time: 5000 });
  // Keys are renamed in the input too, but `time` stays at 5: had 5000 been written back, the next
  // pass would give 5000000.
  assert.deepEqual(input, {
    flags: { some: ["read"], same: 2, unnamed: 9, names: ["write", "other"] },
    byName: { A: 1, B: 2 },
    time: 5,
  });
  assert.deepEqual(schema(input), first);

  const untouched = structuredClone(written);
  // The standard face must leave its input alone, so two runs over the same object give the same
  // value and no change.
  for (const _ of [1, 2]) assert.deepEqual(schema["~standard"].validate(untouched), { value: first });
  assert.deepEqual(untouched, written);
});

test("keys that trade names keep their values", () => {
  // Each key takes the other's name. Renaming one entry at a time in place would overwrite the
  // second value before it was moved.
  const next: Record<string, string> = { a: "b", b: "a" };
  const schema = Schema.dict(
    Schema.number(),
    Schema.transform(Schema.string(), (key) => next[key] ?? key),
  );
  const input = { a: 1, b: 2 };
  assert.deepEqual(schema(input), { b: 1, a: 2 });
  assert.deepEqual(input, { b: 1, a: 2 });
});

test("a failed union member leaves no trace for the next one", () => {
  const flags = Schema.bitset({ read: 1 });
  const schema = Schema.object({
    rule: Schema.union([
      Schema.object({ flags, kind: Schema.const("a").required() }),
      Schema.object({ flags: Schema.number(), at: Schema.is(Date) }),
    ]),
  }).required();
  // The first member can turn `flags` into `["read"]` before it fails for want of `kind`. If that
  // stayed, the second member, which wants a number, would refuse it.
  const input = { rule: { flags: 1, at: new Date(0) } };
  const { rule } = schema(input);
  assert.deepEqual(rule, { flags: 1, at: input.rule.at });
  assert.deepEqual(input.rule.flags, 1);
  // An input that can't be written to must resolve all the same.
  const frozen = Object.freeze({ rule: Object.freeze({ flags: 1 }) });
  assert.deepEqual(schema(frozen), frozen);
});

test("undeclared members stay, unless the resolution is strict", () => {
  const nested = Schema.object({ a: Schema.object({ x: Schema.number().default(1) }) });
  const merged = Schema.intersect([nested, Schema.object({ a: Schema.object({ y: Schema.number().default(2) }) })]);
  const input = { a: { z: 3 }, b: 4 };
  assert.deepEqual(nested(input), { a: { x: 1, z: 3 }, b: 4 });
  assert.deepEqual(merged(input), { a: { x: 1, y: 2, z: 3 }, b: 4 });
  // The fourth argument makes the resolution strict. It drops `b` at the top, while `z`, one level
  // further down, stays.
  assert.deepEqual(Schema.resolve(input, merged, {}, true), [{ a: { x: 1, y: 2, z: 3 } }]);
  const short = Schema.dict(Schema.any(), Schema.string().max(1));
  // In strict mode an entry whose key doesn't fit is left out, where a plain call throws.
  assert.deepEqual(Schema.resolve({ a: 1, bc: 2 }, short, {}, true), [{ a: 1 }]);
});

test("an intersection neither loses nor lets through what lies below its members", () => {
  // Multiplying makes a mix-up visible: each `limits` schema knows one of the two fields, and the
  // raw number that the other one passes along must not replace the converted one.
  const seconds = Schema.transform(Schema.number(), (count) => count * 1000);
  const schema = Schema.intersect([
    Schema.object({ rules: Schema.array(Schema.object({})), limits: Schema.object({ idle: seconds }) }),
    Schema.object({
      sizes: Schema.dict(Schema.number(), Schema.string().max(1)),
      limits: Schema.object({ total: seconds }),
    }),
  ]);
  assert.deepEqual(schema({ rules: [{ note: "mine" }], limits: { idle: 1, total: 2 } }), {
    rules: [{ note: "mine" }],
    limits: { idle: 1000, total: 2000 },
  });
  // The text in `sizes` is wrong as a number too, but the key "long" is reported, at the place of
  // the dict and not of the entry.
  assert.throws(() => schema({ sizes: { long: "no number" } }), { message: /^\$\.sizes expected string length/ });
});

test("messages never show a secret", () => {
  const token = Schema.string().role("secret");
  const account = Schema.object({ user: Schema.string(), token });
  // Beside plain mismatches, the rows cover secrets behind a union, an intersection and a lazy
  // node. In the last ones the value has another shape than the schema, so no path leads to the
  // secret and the whole value has to be masked.
  const cases: [SchemaNode, unknown][] = [
    [Schema.number().role("secret"), "hunter2"],
    [Schema.object({ key: Schema.number() }).role("secret"), { key: "hunter2" }],
    [Schema.union([account, Schema.number()]), { user: 1, token: "hunter2" }],
    [Schema.union([Schema.dict(account), Schema.array(token)]), { a: { user: 1, token: "hunter2" } }],
    [Schema.union([Schema.array(token.max(1)), Schema.number()]), ["hunter2"]],
    [Schema.intersect([account, Schema.transform(Schema.any(), () => 1)]), { token: "hunter2" }],
    [
      Schema.union([Schema.object({ user: Schema.string(), more: Schema.lazy(() => account) }), "a"]),
      { user: 1, more: { token: "hunter2" } },
    ],
    [Schema.union([account, Schema.number()]), [{ token: "hunter2" }]],
    [Schema.union([Schema.tuple([token]), Schema.number()]), { first: "hunter2" }],
    [Schema.array(token), "hunter2"],
    [Schema.dict(account), "hunter2"],
  ];
  // Both conditions are needed: the mask must be there, and the secret must not appear elsewhere
  // in the message.
  for (const [schema, value] of cases) {
    assert.throws(
      () => schema(value),
      (error: Error) => /expected .* but got .*\*\*\*/.test(error.message) && !error.message.includes("hunter2"),
    );
  }
});

test('a member called "__proto__" is an ordinary one', () => {
  const text = '{"__proto__":{"admin":true}}';
  // `JSON.parse` makes `__proto__` an ordinary member, whereas an object literal would set the
  // prototype. The field schema below is built from parsed text and `Object.fromEntries` for the
  // same reason.
  const parse = (): object => JSON.parse(text) as object;
  const field = Schema.object(JSON.parse('{"__proto__":null}') as Record<string, never>);
  field.dict = Object.fromEntries([["__proto__", Schema.object({})]]);
  const schemas = [Schema.object({}), Schema.dict(Schema.any()), Schema.union([Schema.object({})]), field];
  for (const schema of [...schemas, Schema.intersect([field, Schema.object({})]), Schema.any().default(parse())]) {
    // The one schema with a default gets no input, so that the copy of its default is tested as
    // well.
    const resolved = schema(schema.meta.default ? undefined : parse());
    assert.equal(JSON.stringify(resolved), text);
    // Had the member become the prototype, `admin` would be inherited and read as true.
    assert.equal((resolved as { admin?: boolean }).admin, undefined);
  }
});

test("byte buffers come from buffers, views and encoded text", () => {
  const bytes = Uint8Array.of(0, 1, 2, 3);
  // The view covers two of the four bytes, and only those may come out, not the whole buffer
  // behind it.
  const cases: [ReturnType<typeof Schema.arrayBuffer>, unknown, number[]][] = [
    [Schema.arrayBuffer(), bytes.buffer, [0, 1, 2, 3]],
    [Schema.arrayBuffer(), bytes.subarray(1, 3), [1, 2]],
    [Schema.arrayBuffer("base64"), "AQI=", [1, 2]],
    [Schema.arrayBuffer("hex"), "0102", [1, 2]],
  ];
  for (const [schema, source, expected] of cases) {
    assert.deepEqual([...new Uint8Array(schema(source) ?? new ArrayBuffer())], expected);
  }
  // Text is accepted only where an encoding was named, and then only if it is valid in it.
  assert.throws(() => Schema.arrayBuffer()("AQI="), Schema.ValidationError);
  assert.throws(() => Schema.arrayBuffer("hex")("xy"), Schema.ValidationError);
});

test("a schema is inferred from a value or a type", () => {
  const cases: [unknown, string][] = [
    [undefined, "any"],
    ["a", '"a"'],
    [String, "string"],
    [Function, "function"],
    [Date, "Date"],
  ];
  // Turning a schema into a string gives its type expression, which makes the inferred kind easy
  // to compare.
  for (const [source, expression] of cases) assert.equal(String(Schema.from(source)), expression);
  // A schema inferred from a class is required, so calling it with nothing fails.
  assert.throws(() => Schema.from(Date)(), { message: "missing required value" });
  assert.throws(() => Schema.from({}), { message: "cannot infer schema from object" });
});

test("the standard face reports mismatches and lets other errors through", () => {
  const fault = new Error("broken");
  const schema = Schema.object({
    port: Schema.number(),
    odd: Schema.transform(Schema.any(), () => {
      throw fault;
    }),
  });
  const face = schema["~standard"];
  assert.deepEqual([face.vendor, face.version], ["plaxen", 1]);
  // `odd` is absent here, so its callback doesn't run and the fault stays hidden until the last
  // check.
  assert.deepEqual(face.validate({ port: 1 }), { value: { port: 1 } });
  assert.deepEqual(face.validate({ port: "x" }), {
    issues: [{ message: "$.port expected number but got x", path: ["port"] }],
  });
  // Given an error object, `assert.throws` compares name and message, so a fault wrapped as a
  // validation error would not pass.
  assert.throws(() => face.validate({ odd: 1 }), fault);
});

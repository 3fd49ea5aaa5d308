import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema } from "@quorvane-ai/plaxen";
import { Context } from "@quorvane-ai/trellon";
import {
  assignIds,
  entryListSchema,
  equal,
  interpolate,
  LocalRealm,
  sortKeys,
} from "@quorvane-ai/trellon-plugin-loader";
import { parse, stringify } from "yaml";

test("two configs are equal when a running plugin can't tell them apart", () => {
  const schema = Schema.object({
    port: Schema.number(),
    limit: Schema.number().volatile(),
    nested: Schema.object({ limit: Schema.number().volatile(), tags: Schema.array(Schema.string()) }),
  }).default({ port: 80 });
  const recursive: { type: string; dict: Record<string, object> } = { type: "object", dict: {} };
  recursive.dict["child"] = recursive;
  const cases: [name: string, a: unknown, b: unknown, schema: unknown, expected: boolean][] = [
    ["a volatile field", { port: 1, limit: 1 }, { port: 1, limit: 2 }, schema, true],
    ["a volatile field further down", { nested: { limit: 1 } }, { nested: {} }, schema, true],
    [
      "a plain field beside it",
      { nested: { limit: 1, tags: ["a"] } },
      { nested: { limit: 1, tags: [] } },
      schema,
      false,
    ],
    ["nothing against the default", undefined, { port: 80 }, schema, true],
    ["a field that the schema doesn't name", { port: 1, other: 1 }, { port: 1 }, schema, false],
    ["without a schema", { limit: 1 }, { limit: 2 }, undefined, false],
    ["a schema that holds itself", { child: { child: { x: 1 } } }, { child: { child: { x: 1 } } }, recursive, true],
    ["a difference below it", { child: { child: { x: 1 } } }, { child: { child: { x: 2 } } }, recursive, false],
  ];
  for (const [name, a, b, config, expected] of cases) assert.equal(equal(a, b, config as never), expected, name);
});

test("a row shows its id and name first and its config last", () => {
  const row = { config: 1, b: 2, name: "x", a: 3, id: "y" };
  assert.equal(sortKeys(row), row);
  assert.deepEqual(Object.keys(row), ["id", "name", "a", "b", "config"]);
});

test("a label that was never created shares no key with anything", () => {
  const realm = new LocalRealm("entry");
  const stranger = realm.access("db");
  const key = realm.access("db", true);
  assert.notEqual(stranger, key);
  assert.equal(realm.access("db"), key);
  assert.equal(realm.size, 1);
  realm.delete("db");
  assert.notEqual(realm.access("db", true), key);
});

test("rows without an id keep theirs while a list is edited", () => {
  const first = assignIds([
    { name: "./a.ts" },
    { name: "./a.ts", config: 1 },
    { name: "@x/b" },
    { id: "a-3", name: "c" },
  ]);
  assert.deepEqual(
    first.map(({ id }) => id),
    ["a", "a-2", "b", "a-3"],
  );
  const second = assignIds(
    [{ name: "@x/b" }, { name: "new" }, { name: "./a.ts", config: 1 }, { name: "./a.ts", config: 2 }],
    first,
  );
  assert.deepEqual(
    second.map(({ id }) => id),
    ["b", "new", "a-2", "a"],
  );
});

test("a config file's expressions survive writing and are evaluated one by one", async () => {
  const text =
    '- name: x\n  config:\n    sum: !!js 1 + 1\n    later: !!js "await Promise.resolve(ctx.baseUrl)"\n    plain: "!!js"\n';
  const rows = parse(text, entryListSchema) as { config: unknown }[];
  assert.deepEqual(parse(stringify(rows, entryListSchema), entryListSchema), rows);
  const ctx = new Context().extend({ baseUrl: "file:///here/" });
  assert.deepEqual(await interpolate(ctx, rows[0]?.config), { sum: 2, later: "file:///here/", plain: "!!js" });
  await assert.rejects(interpolate(ctx, { a: [{ __jsExpr: "env.a.b" }] }), /config expression "env\.a\.b" failed/);
});

/*
 * Tests the other forms that a schema or its value can take: simplified values, JSON and back,
 * copies and translations. The checks come in pairs where possible: the new form must behave as
 * expected, and the original must be unchanged or still resolve to the same value. A recursive
 * tree schema serves the JSON and translation tests, since shared and circular nodes are the hard
 * case there.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema, type SchemaNode } from "../src/index.ts";

interface Tree {
  name: string;
  children?: (Tree | null | undefined)[] | null;
}

/**
 * The lazy node is needed because `tree` has no value yet while its own definition is being built.
 * Each call gives a new schema, so the tests share no nodes.
 */
const treeSchema = (): Schema<Tree> => {
  const tree: Schema<Tree> = Schema.object({
    name: Schema.string().required().description("name"),
    children: Schema.array(Schema.lazy(() => tree).description("child")),
  });
  return tree;
};

test("the simplified form is small and resolves to the same value", () => {
  const point = Schema.object({ x: Schema.number().default(0), y: Schema.number().default(0) });
  const cases: [SchemaNode, unknown, unknown][] = [
    [point, { x: 0, y: 2 }, { y: 2 }],
    [point.default({}), { x: 0, y: 0 }, null],
    [Schema.object({ size: Schema.number().default(1).volatile() }), { size: 3 }, { size: 3 }],
    [Schema.dict(Schema.number().default(1)), { a: 1, b: 2 }, { a: null, b: 2 }],
    [Schema.array(point), [{ x: 1, y: 0 }], [{ x: 1 }]],
    [Schema.tuple([Schema.number().default(1)]), [1, 5], [null, 5]],
    [Schema.union([Schema.string(), point]), { x: 1, y: 0 }, { x: 1 }],
    [
      Schema.intersect([Schema.object({ p: point }), Schema.object({ p: Schema.object({ z: Schema.any() }) })]),
      { p: { x: 1, y: 0, z: 3 } },
      { p: { x: 1, z: 3 } },
    ],
  ];
  for (const [schema, value, small] of cases) {
    // Resolving may write into its input, so the rows of the table are cloned first.
    const resolved = schema(structuredClone(value));
    assert.deepEqual(schema.simplify(resolved), small);
    assert.deepEqual(schema(structuredClone(small)), resolved);
  }
});

test("a recursive schema survives JSON", () => {
  const serialized = treeSchema().toJSON();
  const rebuilt = Schema(JSON.parse(JSON.stringify(serialized)));
  const value = { name: "a", children: [{ name: "b" }] };
  assert.deepEqual(rebuilt(value), value);
  assert.throws(() => rebuilt({ name: "a", children: [{}] }), { message: "$.children[0].name missing required value" });
  // An equal number of nodes shows that the recursion came back as a reference and was not
  // unrolled; the uid differs because rebuilt nodes are numbered anew.
  assert.equal(Object.keys(rebuilt.toJSON().refs).length, Object.keys(serialized.refs).length);
  assert.notEqual(rebuilt.uid, serialized.uid);
});

test("rebuilding takes no code along", () => {
  const schema = Schema.transform(Schema.number().max(Infinity), () => "mapped");
  const serialized = schema.toJSON();
  // A callback put into the serialised form by hand must be ignored. Without one, the rebuilt
  // transform hands through the number 1, where the original says "mapped".
  for (const body of Object.values(serialized.refs)) body.callback = () => "injected";
  assert.equal(schema(1), "mapped");
  assert.equal(Schema(serialized)(1), 1);
  // The root uid 7 has no entry in `refs`.
  assert.throws(() => Schema({ uid: 7, refs: {} }), TypeError);
});

test("a copy of a node is independent of it", () => {
  const original = Schema.string().default("a");
  const copy = new Schema(original);
  // If both nodes shared one `meta`, the original would now resolve to "b" as well.
  copy.meta.default = "b";
  assert.deepEqual([original(), copy()], ["a", "b"]);
});

test("translations reach fields, members and keys of a copy", () => {
  const schema = Schema.object({
    mode: Schema.union([Schema.const("on").description("On"), Schema.const("off")]),
    limits: Schema.dict(Schema.number()),
  }).description("Settings");
  // A list under `$inner` goes by position, so "An" belongs to the first union member and "Aus" to
  // the second. A plain text such as "Grenze" is for the node itself.
  const german = {
    $desc: "Einstellungen",
    mode: { $description: "Modus", $inner: ["An", "Aus"] },
    limits: { $key: "Name", $inner: "Grenze" },
  };
  const { meta, dict = {} } = schema.i18n({ de: german });
  // The untranslated description moves to the empty locale.
  assert.deepEqual(meta.description, { "": "Settings", de: "Einstellungen" });
  assert.deepEqual(dict["mode"]?.meta.description, { de: "Modus" });
  assert.deepEqual(
    dict["mode"]?.list?.map((member) => member.meta.description),
    [{ "": "On", de: "An" }, { de: "Aus" }],
  );
  assert.deepEqual(dict["limits"]?.sKey?.meta.description, { de: "Name" });
  assert.deepEqual(dict["limits"]?.inner?.meta.description, { de: "Grenze" });
  assert.equal(schema.meta.description, "Settings");
  assert.equal(schema.dict?.["mode"]?.meta.description, undefined);
});

test("a recursive schema can be translated before what it refers to is defined", () => {
  // The messages under `children` have no `$inner`, so they pass through the array and the lazy
  // node until the field `name` picks up "Kind".
  const tree: Schema<Tree> = treeSchema().i18n({ de: { name: "Name", children: { name: "Kind" } } });
  // Here the lazy node refers to the translated schema itself, which has no value until `i18n`
  // returns. The translation must therefore wait, and then take the copy as it is instead of
  // translating it again.
  const looped: SchemaNode = Schema.array(Schema.lazy((): SchemaNode => looped)).i18n({ de: { a: "stays" } });
  assert.deepEqual(tree.dict?.["name"]?.meta.description, { "": "name", de: "Name" });
  const texts = JSON.stringify(tree);
  assert.ok(texts.includes('"de":"Kind"'));
  // Serialising follows the lazy node, so this also shows that the descent ends.
  assert.ok(JSON.stringify(looped).length > 0);
  assert.deepEqual(tree({ name: "a", children: [{ name: "b" }] }), { name: "a", children: [{ name: "b" }] });
});

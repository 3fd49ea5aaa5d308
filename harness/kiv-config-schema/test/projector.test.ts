/*
 * Holds the projection against the configuration schemas themselves: a node is projected, a
 * validator is built from the result, and its verdict must equal what calling the node gives. The
 * other tests pin down what such a comparison can't show, namely the recorded limitations, where
 * expressions may stand, and which annotations get through.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema, type SchemaNode } from "@quorvane-ai/plaxen";
import { createConfigProjector, LOADER_EXPRESSION_SCHEMA } from "../src/index.ts";
import { CASES } from "./cases.ts";
import { createValidator } from "./validator.ts";

/**
 * One projector serves all tests. It makes a new `NodeProjection` for each call, so definitions
 * and limitations don't carry over.
 */
const project = await createConfigProjector();

function validatorOf(node: SchemaNode): (value: unknown) => boolean {
  const { schema, definitions } = project(node, "config");
  // Projected schemas refer to `loaderExpression` without defining it, so it has to be added here,
  // as `entryListSchemaOf` does for the real document.
  return createValidator(schema, { ...definitions, loaderExpression: LOADER_EXPRESSION_SCHEMA });
}

/**
 * The node is the reference: whatever it throws counts as a refusal.
 */
function accepts(node: SchemaNode, value: unknown): boolean {
  try {
    // Resolving writes into what it gets.
    node(structuredClone(value));
    return true;
  } catch {
    return false;
  }
}

test("a JSON Schema accepts exactly the values that the configuration schema accepts", () => {
  // Null belongs to no case in particular, so it's put in here and tried with all.
  const values = [null, ...Object.values(CASES).flatMap(([, ...own]) => own)];
  for (const [name, [node]] of Object.entries(CASES)) {
    const isValid = validatorOf(node);
    for (const value of values) {
      assert.equal(isValid(value), accepts(node, value), `${name}: ${JSON.stringify(value)}`);
    }
    // JSON has no undefined, so a validator can't be asked about a missing value. The projection's
    // own flag is compared instead.
    assert.equal(project(node, "config").acceptsMissing, accepts(node, undefined), name);
  }
});

test("what JSON Schema can't say is recorded with its place", () => {
  const node = Schema.object({
    name: Schema.string().pattern(/^a/i).max(5),
    ratio: Schema.array(Schema.number().step(0.1)),
    fixed: Schema.const({ a: 1 }),
    mapped: Schema.transform(Schema.string(), Number),
    named: Schema.intersect([Schema.dict(Schema.number(), Schema.string().min(1)), Schema.any()]),
    lists: Schema.intersect([Schema.array(Schema.any()), Schema.array(Schema.string())]),
  });
  // The order counts: it follows the members, and within `name` the pattern comes before the
  // length. The `min(1)` on the names in `named` adds no entry, because a string is empty in
  // either way of counting.
  assert.deepEqual(project(node, "config").limitations, [
    "config.name: the pattern /^a/i is not checked",
    "config.name: some characters, such as emoji, count for two in the length",
    "config.ratio[]: steps of 0.1 from 0 are not checked",
    "config.fixed: inherited names are not compared",
    "config.mapped: what the conversion refuses is not known",
    "config.named: values are not checked, because those with names that don't fit are passed over",
    "config.lists: that all members come to the same value is not checked",
  ]);
});

test("an expression may stand for any value, and nowhere else", () => {
  const node = Schema.object({
    port: Schema.natural().required().description("Where to listen."),
    hosts: Schema.dict(Schema.string().required(), Schema.string().min(1)),
  }).description("The server.");
  const { schema } = project(node, "config");
  const expression = { $ref: "#/$defs/loaderExpression" };
  // Descriptions stay outside `anyOf`, so they hold for the expression too. `propertyNames` gets
  // no expression, since a key is always text.
  assert.deepEqual(schema, {
    description: "The server.",
    anyOf: [
      {
        type: ["object", "null"],
        properties: {
          port: { description: "Where to listen.", anyOf: [{ type: "integer", minimum: 0 }, expression] },
          hosts: {
            anyOf: [
              {
                type: ["object", "null"],
                additionalProperties: { anyOf: [{ type: "string" }, expression] },
                propertyNames: { type: "string", minLength: 1 },
              },
              expression,
            ],
          },
        },
        required: ["port"],
      },
      expression,
    ],
  });
  const isValid = validatorOf(node);
  const code = { __jsExpr: "env.PORT" };
  // An expression for the whole configuration passes although `port` is required. The last one is
  // refused because its code is a number.
  assert.deepEqual([isValid(code), isValid({ port: code }), isValid({ port: { __jsExpr: 1 } })], [true, true, false]);
});

test("annotations reach the editor, but no secret does", () => {
  const node = Schema.object({
    token: Schema.string().role("secret").default("s3cret"),
    level: Schema.number().default(1).volatile().description({ "": "How loud.", de: "Wie laut." }),
  });
  const text = JSON.stringify(project(node, "config").schema);
  assert.ok(!text.includes("s3cret"));
  // These look for pieces of the JSON text, so the order of the keys matters. With "x-trellon"
  // directly after the opening brace, no default can precede it.
  assert.ok(text.includes('"token":{"x-trellon":{"role":"secret"}'));
  assert.ok(text.includes('"level":{"description":"How loud.","default":1,"x-trellon":{"volatile":true}'));
  assert.throws(() => project(Schema.any().default(new Date()), "config"), /contains a non-JSON object/);
});

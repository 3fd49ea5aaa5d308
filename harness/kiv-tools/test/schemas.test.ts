/*
 * Pins down what the schema checker, the value validator and `defineTool` accept and what they say
 * when they refuse. The first two tests are tables that pair an input with its complete list of
 * messages, compared strictly, so wording, number and order of messages all count. The last one
 * covers the short parameter form and shows that `defineTool` refuses a bad schema with the same
 * wording as the checker.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  assertObjectJsonSchema,
  assertSupportedJsonSchema,
  defineTool,
  type JsonSchemaError,
  validateJsonSchemaValue,
} from "../src/index.ts";

const a = { type: "string" };

test("a schema that can't be checked in full is refused, with every reason", () => {
  // The array is its own item schema, so plain recursion would never end. One message at
  // `schema.items`, where the loop closes, is expected.
  const circular: Record<string, unknown> = { type: "array" };
  circular.items = circular;
  const cases: [unknown, string[]][] = [
    [{ type: "object", properties: { a }, required: ["a"], additionalProperties: false, title: "T" }, []],
    [{ oneOf: [a, { type: "null" }, { const: 1 }], default: null }, []],
    [{}, []],
    [{ type: "object", required: "a" }, ["schema.required must be an array of strings"]],
    [
      {
        type: "object",
        properties: { a: { type: "string", pattern: "x" } },
        required: ["b"],
        additionalProperties: {},
      },
      [
        "schema.properties.a.pattern is not supported",
        'schema.required names "b" which is not in properties',
        "schema.additionalProperties must be a boolean",
      ],
    ],
    [{ type: "integer", enum: [1, 1.5] }, ["schema.enum must be an array of values of the schema's type"]],
    [{ type: ["string", "null"] }, ['schema.type ["string","null"] is not supported']],
    [{ type: "array", items: [a] }, ["schema.items must be a schema object"]],
    [circular, ["schema.items must not contain itself"]],
  ];
  for (const [schema, violations] of cases)
    assert.deepEqual(
      violationsOf(() => assertSupportedJsonSchema(schema)),
      violations,
    );

  const notObject = ['schema.type must be "object" (structured output is object-rooted)'];
  assert.deepEqual(
    violationsOf(() => assertObjectJsonSchema({ type: "array" })),
    notObject,
  );
  // An unknown type yields only its own message: the one about the object root isn't added to it.
  assert.deepEqual(
    violationsOf(() => assertObjectJsonSchema({ type: "list" })),
    ['schema.type "list" is not supported'],
  );
});

/**
 * An accepted schema gives an empty list, so good and bad cases share one table. The cast is
 * unchecked, but an error without `violations` gives undefined, which equals no expected list.
 */
function violationsOf(check: () => void): readonly string[] {
  try {
    check();
    return [];
  } catch (error) {
    return (error as JsonSchemaError).violations;
  }
}

test("values are held against every part of their schema", () => {
  const file = {
    type: "object",
    properties: { path: a, lines: { type: "array", items: { type: "integer" } } },
    required: ["path"],
    additionalProperties: false,
  };
  // "off" is in the enum and fails only `const`. The number 1 breaks type, enum and `const` at
  // once, yet just the enum message is expected.
  const mode = { type: "string", enum: ["on", "off"], const: "on" };
  // Setting index 2 leaves length 3 with nothing at index 1. JSON can't express such a gap, and
  // the whole value is refused as an array instead of one element as an integer.
  const hole: unknown[] = [1];
  hole[2] = 3;
  const cases: [object, unknown, string[]][] = [
    [file, { path: "a", lines: [1, 2] }, []],
    [
      file,
      { lines: [1, 1.5, "2"], size: 1 },
      [
        '"value.path" is required',
        '"value.lines[1]" must be an integer',
        '"value.lines[2]" must be an integer',
        '"value.size" is not a known property',
      ],
    ],
    [file, { path: "a", lines: hole }, ['"value.lines" must be an array']],
    [file, new Map(), ['"value" must be an object']],
    [mode, "on", []],
    [mode, "off", ['"value" must be "on"']],
    [mode, 1, ['"value" must be one of ["on","off"]']],
    [{ type: "number" }, Infinity, ['"value" must be a finite number']],
    [{ type: "number" }, -0, ['"value" must be a finite number']],
    [{ oneOf: [a, { type: "null" }] }, null, []],
    [{ oneOf: [a, { type: "null" }] }, 1, ['"value" must match exactly one of 2 schemas']],
    [{}, { anything: [] }, []],
  ];
  for (const [schema, value, violations] of cases) {
    // The third argument names the root in messages: 1.5, the second element of `lines`, is
    // reported at `value.lines[1]`.
    assert.deepEqual(validateJsonSchemaValue(schema as never, value, "value"), violations);
  }
});

test("the short form of a schema becomes JSON Schema", () => {
  // In the short form `required: true` sits on the property itself. The result collects those
  // names in the parent's `required` list, at each depth, so `deep` is missing from it; the type
  // `json` becomes a schema without a type.
  const { parameters, output } = defineTool({
    name: "search",
    description: "",
    parameters: {
      type: { type: "string", enum: ["file", "text"], required: true },
      where: {
        type: "object",
        properties: { path: { type: "string", required: true }, deep: { type: "boolean" } },
        required: true,
      },
    },
    output: { schema: { type: "array", items: { type: "json", description: "Any" } }, render: () => [] },
    // The types follow from the schemas: this would not compile otherwise.
    execute: ({ type, where }) => [type === "file", where.path.length, where.deep ?? null],
  });
  assert.deepEqual(parameters, {
    type: "object",
    properties: {
      type: { type: "string", enum: ["file", "text"] },
      where: { type: "object", properties: { path: a, deep: { type: "boolean" } }, required: ["path"] },
    },
    required: ["type", "where"],
  });
  assert.deepEqual(output.schema, { type: "array", items: { description: "Any" } });

  // Written as full JSON Schema, with a `required` list instead of flags. The cast lets it past
  // the compiler so that the check at run time is reached.
  const rooted = { type: "object", properties: { a }, required: ["b"] } as const;
  const broken = (): unknown =>
    defineTool({
      name: "x",
      description: "",
      parameters: rooted as never,
      output: { schema: { type: "string" }, render: () => [] },
      execute: () => "",
    });
  // The refusal comes from defining the tool; `execute` is never called.
  assert.throws(broken, { code: "UNSUPPORTED_SCHEMA", message: /names "b" which is not in properties/ });
});

/*
 * Builds the schema of one entry list from stub plugins, then uses it to validate other lists. The
 * rows cover a plugin with a schema, one without, one with a foreign schema and one that fails to
 * load, besides a group and an include. Rows that can't be described must be reported without
 * stopping the rest.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Schema } from "@quorvane-ai/plaxen";
import type { EntryRow } from "@quorvane-ai/trellon-plugin-loader";
import { type Diagnostic, entryListSchemaOf } from "../src/row-schemas.ts";
import { createValidator } from "./validator.ts";

const plugins: Record<string, unknown> = {
  server: { Config: Schema.object({ port: Schema.natural().required() }).required() },
  free: {},
  foreign: { Config: { parse: () => undefined } },
};

test("an entry list is checked row by row, and plugins that can't be asked are reported", async () => {
  const rows: EntryRow[] = [
    { id: "web", name: "server" },
    { id: "inner", name: "trellon:group", config: [{ id: "api", name: "server" }] },
    { id: "more", name: "trellon:include", config: { patches: [{ id: 5 }] } },
    ...["free", "foreign", "missing"].map((name) => ({ id: name, name })),
  ];
  const diagnostics: Diagnostic[] = [];
  const load = async (name: string): Promise<unknown> => plugins[name] ?? Promise.reject(new Error(`no ${name}`));
  const document = await entryListSchemaOf(rows, load, (diagnostic) => void diagnostics.push(diagnostic));
  // Reports come in the order of the rows. The include is never loaded, but its patches are still
  // read, which is where the numeric id fails.
  assert.deepEqual(
    diagnostics.map(({ message }) => message),
    [
      "The configuration of more has no schema: id must be a literal string",
      "The configuration of foreign has no schema: its plugin describes it with another schema library",
      "The configuration of missing has no schema: no missing",
    ],
  );

  const { $schema: _, $defs, ...list } = document;
  const isValid = createValidator(list, $defs);
  const web = { id: "web", name: "server", config: { port: 80 } };
  // Rules go by id: `{ name: "other" }` matches none and passes, while "web" without `config`
  // fails because its schema is required. The row "api" is checked inside its group, since
  // `withMembers` lists nested rows and a group's `config` is an entry list again.
  const cases: [unknown, boolean][] = [
    [[web, { id: "free", name: "free", config: 5 }, { name: "other" }], true],
    [[{ ...web, config: { port: { __jsExpr: "env.PORT" } }, disabled: { __jsExpr: "true" } }], true],
    [[{ ...web, config: { port: -1 } }], false],
    [[{ id: "web", name: "server" }], false],
    [[{ ...web, disabled: "yes" }], false],
    [[{ id: "inner", name: "trellon:group", config: [{ ...web, id: "api" }] }], true],
    [[{ id: "inner", name: "trellon:group", config: [{ ...web, id: "api", config: {} }] }], false],
    [{ web }, false],
  ];
  for (const [value, expected] of cases) assert.equal(isValid(value), expected, JSON.stringify(value));
});

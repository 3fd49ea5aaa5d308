/*
 * Checks the steps between a list of entries and its stored form. Changes to one entry merge into
 * a single journal record, a journal is applied to rows, layers of patches are composed into
 * entries, and the difference between two lists is written into existing YAML text. Each test
 * feeds in plain data and compares the whole result, and where something can't be applied it also
 * checks the warnings.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  applyJournal,
  applyPatches,
  composeEntries,
  type Journal,
  type JournalRecord,
  mergeRecords,
} from "@quorvane-ai/trellon-plugin-include";
import type { EntryRow } from "@quorvane-ai/trellon-plugin-loader";
import { editYaml } from "../src/edit-yaml.ts";

test("the changes of one entry merge into one record", () => {
  const remove: JournalRecord = { kind: "remove" };
  const create: JournalRecord = {
    kind: "upsert",
    created: true,
    parent: "g",
    position: 1,
    changes: { name: "x", a: 1 },
  };
  const change: JournalRecord = { kind: "upsert", created: false, position: 0, changes: { a: 2 } };
  const move: JournalRecord = { kind: "upsert", created: false, parent: null, position: 3, changes: { a: 3, b: 4 } };
  // Creating and then removing leaves no record at all, while removing and then creating becomes a
  // change of the row that is still there. Otherwise the newer fields win one by one. A record
  // without a parent doesn't move the entry, so the older parent and position stay, whereas a null
  // parent counts as a place.
  const cases: [older: JournalRecord | undefined, newer: JournalRecord, expected: JournalRecord | undefined][] = [
    [undefined, change, change],
    [create, remove, undefined],
    [change, remove, remove],
    [remove, create, { ...create, created: false }],
    [create, change, { ...create, changes: { name: "x", a: 2 } }],
    [change, move, { ...move, changes: { a: 3, b: 4 } }],
    [create, move, { ...move, created: true, changes: { name: "x", a: 3, b: 4 } }],
    [move, change, { ...move, changes: { a: 2, b: 4 } }],
  ];
  for (const [older, newer, expected] of cases) assert.deepEqual(mergeRecords(older, newer), expected);
});

test("the journal is applied record by record, and never loses a row", () => {
  const rows: EntryRow[] = [
    { id: "a", name: "a" },
    { id: "g", name: "trellon:group", group: true, config: [{ id: "b", name: "b", disabled: true }] },
  ];
  // The order matters: h must exist in g before b can move into it. An undefined field is deleted,
  // which is how b loses its disabled switch. An unknown parent stops only the move of a, whose
  // name still changes, but c has no place yet and is left out. The last record would put g inside
  // its own member h, so g stays where it is.
  const journal: Journal = new Map<string, JournalRecord>([
    ["h", { kind: "upsert", created: true, parent: "g", position: 0, changes: { name: "h", group: true, config: [] } }],
    ["b", { kind: "upsert", created: false, parent: "h", position: 0, changes: { disabled: undefined } }],
    ["a", { kind: "upsert", created: false, parent: "gone", position: 0, changes: { name: "A", config: 1 } }],
    ["c", { kind: "upsert", created: true, parent: "gone", position: 0, changes: { name: "c" } }],
    ["g", { kind: "upsert", created: false, parent: "h", position: 0, changes: {} }],
  ]);
  const warnings: unknown[] = [];
  const before = structuredClone(rows);
  // Refuses just the config of a, so the result has its new name but no config.
  const accepts = (id: string, field?: string): boolean => !(id === "a" && field === "config");
  const result = applyJournal(rows, journal, accepts, (...warning) => warnings.push(warning));
  assert.deepEqual(result, [
    { id: "a", name: "A" },
    {
      id: "g",
      name: "trellon:group",
      group: true,
      config: [{ id: "h", name: "h", group: true, config: [{ id: "b", name: "b" }] }],
    },
  ]);
  // Each warning is kept as its format followed by the values for it.
  assert.deepEqual(warnings, [
    ["cannot move entry %C: group %C not found", "a", "gone"],
    ["cannot place entry %C: group %C not found", "c", "gone"],
    ["cannot move entry %C: group %C not found", "g", "h"],
  ]);
  // The journal is applied to a copy, so the rows passed in stay as they were.
  assert.deepEqual(rows, before);
});

test("patches change, insert and warn, layer by layer", () => {
  const warnings: string[] = [];
  const { entries, origins } = composeEntries(
    [
      {
        label: "base",
        patches: [
          {
            insert: [
              { id: "a", name: "a", config: { x: 1, y: 2 } },
              { id: "g", name: "trellon:group", group: true },
              { id: "z", name: "z" },
            ],
          },
          { id: "g", insert: [{ id: "b", name: "b" }] },
        ],
      },
      {
        label: "user",
        patches: [{ id: "a", config: { x: 3 } }, { id: "b", disabled: true }, { insert: [{ id: "c", name: "c" }] }],
      },
      {
        label: "last",
        patches: [{ id: "nobody", config: 1 }, { id: "a", insert: [{ name: "d" }] }, { disabled: true }],
      },
    ],
    (warning) => warnings.push(warning),
  );
  // A patched config replaces the old one whole, so y is gone from a. The group had no config and
  // gets one with its first inserted member, and b is found by its id inside it.
  assert.deepEqual(entries, [
    { id: "a", name: "a", config: { x: 3 } },
    { id: "g", name: "trellon:group", group: true, config: [{ id: "b", name: "b", disabled: true }] },
    { id: "z", name: "z" },
    { id: "c", name: "c" },
  ]);
  // One item for each top-level entry, in the same order. A patch to the member b counts for its
  // group g, a layer isn't listed as patching what it brought in itself, and patches that fail
  // leave no trace.
  assert.deepEqual(origins, [
    { origin: "base", patchedBy: ["user"] },
    { origin: "base", patchedBy: ["user"] },
    { origin: "base", patchedBy: [] },
    { origin: "user", patchedBy: [] },
  ]);
  // One for each patch of the last layer: an unknown id, an insert into an entry that is no group,
  // and a patch with neither an id nor an insert.
  assert.equal(warnings.length, 3);
  assert.deepEqual(applyPatches([{ name: "old" }], [{ insert: [{ name: "new" }] }]), [
    { name: "old" },
    { name: "new" },
  ]);
});

test("a rewritten YAML file keeps what its owner wrote around the change", () => {
  const text = `# My plugins
- name: a # the first
  id: a
  config:
    port: 1 # forwarded
    secret: !!js env.SECRET # from outside
- id: b # unused
  name: b

# the last
- { id: c, name: c }
`;
  // The form that a value tagged !!js has in the rows. It is equal in both lists, so its line
  // stays as written.
  const secret = { __jsExpr: "env.SECRET" };
  const a = { name: "a", id: "a", config: { port: 1, secret } };
  const c = { id: "c", name: "c" };
  // Takes the text, the rows that it stands for and the rows wanted. Here a changes its port and
  // gains a host, b goes and d is new.
  const edited = editYaml(
    text,
    [a, { id: "b", name: "b" }, c],
    [{ ...a, config: { port: 2, secret, host: "x" } }, c, { id: "d", name: "d" }],
  );
  // The comment beside b goes with it, while the one above c stays with c.
  assert.equal(
    edited,
    `# My plugins
- name: a # the first
  id: a
  config:
    port: 2 # forwarded
    secret: !!js env.SECRET # from outside
    host: x

# the last
- { id: c, name: c }
- id: d
  name: d
`,
  );
});

test("members whose keys are written as numbers or switches are changed and removed like any other", () => {
  // JavaScript turns these keys into strings, but YAML reads 80 as a number and true as a boolean,
  // so the two must be matched across types.
  const before = [{ id: "a", config: { 80: "web", 22: "shell", true: "yes" } }];
  const text = "- { id: a, config: { 80: web, 22: shell, true: yes } }\n";
  assert.equal(editYaml(text, before, [{ id: "a", config: { 80: "proxy" } }]), "- { id: a, config: { 80: proxy } }\n");
});

/*
 * Checks the registry of objects and actions that ships with the code, and how toolGroup sorts
 * tool names into groups with it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ontology, readOntology, toolGroup } from "../src/ontology.ts";

test("the shipped registry is read once, and each action works on one of its objects", () => {
  assert.equal(ontology(), ontology());
  const objects = new Set(ontology().objects.map(({ id }) => id));
  for (const { id, object } of ontology().actions) assert.ok(objects.has(object), id);
});

test("a runtime without the file says so", () => {
  for (const file of [null, new URL("no-such-file.json", import.meta.url)]) {
    assert.throws(() => readOntology(file), { code: "unsupported", message: /^这个运行环境里没有本体登记表文件/ });
  }
});

test("a tool's group comes from the registry, else from its name", () => {
  // The last part of a dotted name decides, in any case of letters. "getaway" starts with "get"
  // but not as a word of its own, and "constructor" must not be found as an inherited property.
  const groups = {
    action: ["tidy_knowledge", "send_mail", "constructor", "", "getaway"],
    knowledge: ["kb.search_facts", "Read_Knowledge_Base", "list_faqs"],
    object: ["shop.v2.get_order", "LIST_creators", "list_artifacts"],
  };
  for (const [group, names] of Object.entries(groups)) {
    for (const name of names) assert.equal(toolGroup(name), group, name);
  }
});

test("the whole id goes before the bare id, and that before the tool", () => {
  // "b.look" matches a whole id. "c.look" matches the bare id of "a.look" before the tool of
  // "first", and "c.peek" is left with the tool, where "a.look" comes first.
  const actions = [
    { id: "first", tool: "look", access: "write", object: "order" },
    { id: "a.look", tool: "peek", access: "read", object: "order" },
    { id: "b.look", tool: "peek", access: "read", object: "fact_card" },
  ];
  const groups = ["b.look", "c.look", "c.peek"].map((name) => toolGroup(name, { actions }));
  assert.deepEqual(groups, ["knowledge", "object", "object"]);
});

/*
 * Tests the guards that keep reads from writing. A document is checked for being one balanced
 * query, its variables for being known and short, and an action id is looked up in a table that
 * says whether it reads or writes. The expected texts are compared in full, so a changed message
 * fails here too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertReadOnlyDocument, checkReadVariables } from "../src/actions/read-guard.ts";
import { SHOPIFY_READS } from "../src/actions/shopify-reads.ts";
import { loadSideEffectTable, parseSideEffectTable } from "../src/actions/side-effect-table.ts";

/**
 * Gives undefined when nothing is thrown, so that a case that passes fits the same table as one
 * that fails.
 */
const messageOf = (run: () => unknown): string | undefined => {
  try {
    run();
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
};

test("only a single query passes for a read, whatever its texts and comments say", () => {
  const forbidden = "只读文档里不许出现 mutation / subscription / fragment";
  // Braces and keywords inside strings, block strings and comments don't count. `queryAll` shows
  // that the first word has to match whole. `query } {` has as many opening as closing braces but
  // closes first, and the string that never ends swallows the last brace.
  const cases: [document: string, fault: string | undefined][] = [
    ["query { shop { name } }", undefined],
    ['query { a(b: "} mutation {") { c } } # mutation }', undefined],
    ['query { a(b: """ " } mutation """) { c } }', undefined],
    ['query { a(b: "\\"} mutation") { c } }', undefined],
    ["mutation { a }", "只读文档必须以 query 开头"],
    ["{ a }", "只读文档必须以 query 开头"],
    ["queryAll { a }", "只读文档必须以 query 开头"],
    ["query { a } query { b }", "只读文档只许一个操作"],
    ["query { a } mutation { b }", forbidden],
    ["query { a } fragment F on A { b }", forbidden],
    ["query { a { b }", "括号没配平"],
    ["query } {", "括号没配平"],
    ["query", "括号没配平"],
    ['query { a(b: "never ends) }', "括号没配平"],
  ];
  for (const [document, fault] of cases) {
    assert.equal(
      messageOf(() => assertReadOnlyDocument(document)),
      fault,
      document,
    );
  }
  // The documents that are really sent pass the same guard; a throw fails the test.
  for (const { document } of SHOPIFY_READS) assertReadOnlyDocument(document);
});

test("a read takes its own variables, and short ones only", () => {
  const read = { action_id: "shopify.ws_read_x", variables: ["a"] };
  const check = (input: unknown) => messageOf(() => checkReadVariables(read, input));
  // 200 characters and 50 items are the largest that pass; 201 and 51 are refused below. An absent
  // input counts as one without variables.
  for (const input of [undefined, null, {}, { a: "x".repeat(200) }, { a: Array.from({ length: 50 }, () => 1) }]) {
    assert.equal(check(input), undefined);
  }
  const long = "入参 a 只许短字符串 / 数字 / 布尔（或它们的数组）";
  for (const a of ["x".repeat(201), Array.from({ length: 51 }, () => 1), [{}], {}]) assert.equal(check({ a }), long);
  assert.equal(check([]), "入参必须是对象");
  assert.equal(check({ b: null }), "读口 shopify.ws_read_x 不接受入参 b");
});

test("what the table doesn't name writes", () => {
  // `a.get` fits both patterns, but its own entry decides. `a.list` reads by the first pattern,
  // `b.get` writes by the second, and `b.x` fits nothing and falls to `write`.
  const table = parseSideEffectTable(`
    actions: { a.get: write }
    patterns: [{ match: a.*, side_effect: read }, { match: "*.get", side_effect: write }]`);
  assert.deepEqual(
    ["a.get", "a.list", "b.get", "b.x"].map((id) => table.resolve(id)),
    ["write", "read", "write", "write"],
  );
  // A table can change what applies to unnamed actions.
  assert.equal(parseSideEffectTable("default: read").resolve("x"), "read");
  const own = loadSideEffectTable();
  assert.deepEqual(
    ["gmail.get_message", "gmail.send_message", "shopify.graphql"].map((id) => own.resolve(id)),
    ["read", "write", "write"],
  );
  assert.equal(
    messageOf(() => parseSideEffectTable("- a")),
    "action-side-effects.yml 必须是一个映射",
  );
  // The message has to name the action whose value isn't understood, so that it can be found in a
  // long table.
  assert.match(messageOf(() => parseSideEffectTable("actions: { a.b: perhaps }")) ?? "", /「a\.b」/);
  assert.equal(
    messageOf(() => loadSideEffectTable("/nowhere.yml")),
    "读不到副作用覆盖表：/nowhere.yml",
  );
});

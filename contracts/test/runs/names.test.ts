/*
 * Pins down the helpers that turn loose model or user text into names: short titles, next-step
 * suggestions, MCP server names and groupings of duties. Most tests are tables of input and exact
 * output. The server names also get a property test, because building a name and parsing it back
 * must agree for odd ids too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  bareToolName,
  checkSuggestedPositions,
  chunk,
  cleanShortTitle,
  MCP_SERVER_NAME_MAX,
  mcpServerNameFor,
  parseMcpToolName,
  SHORT_TITLE_MAX,
  splitNextSuggestion,
} from "@plenvaro/contracts/runs";
import * as fc from "fast-check";
import { assertSurvivesJunk } from "../junk.ts";

test("a short title loses what models put around one", () => {
  // The emoji row shows that `SHORT_TITLE_MAX` counts whole characters, not UTF-16 units.
  const cases = [
    ["\n标题：《黑五邮件》。\r\n解释", "黑五邮件"],
    ['TITLE : **"Refund for order 12!"**', "Refund for order 12"],
    ["**标题：** 黑五邮件", "黑五邮件"],
    ["“。”！", ""],
    [undefined, ""],
    ["😀".repeat(99), "😀".repeat(SHORT_TITLE_MAX)],
  ];
  for (const [raw, title] of cases) assert.equal(cleanShortTitle(raw), title);
});

test("the last next-step tag is the suggestion, and none stays in the text", () => {
  // Without a tag the text keeps even its trailing space. 无 and a suggestion of 61 characters are
  // removed but not offered, and an unclosed `<next>` is ordinary text.
  const cases: [string, object][] = [
    ["好了。 \n", { text: "好了。 \n" }],
    ["一\n\n<next>甲</next>\n\n二\n<next> 「接着做」 </next>\n", { text: "一\n\n二", next: "接着做" }],
    ["好了。<next>无</next>", { text: "好了。" }],
    [`好了。<next>${"长".repeat(61)}</next>`, { text: "好了。" }],
    ["写 <next> 就行。<next>好</next>", { text: "写 <next> 就行。", next: "好" }],
  ];
  for (const [answer, split] of cases) assert.deepEqual(splitNextSuggestion(answer), split);
});

test("a server name is only shortened or hashed when it has to be", () => {
  assert.equal(mcpServerNameFor("ws.a b", "shop"), "ws_a_b_shop");
  // 27 + 1 + 4 = 32 characters still fit.
  assert.equal(mcpServerNameFor("w".repeat(27), "shop"), `${"w".repeat(27)}_shop`);
  // One more makes 33, so the name becomes 23 + 1 + 8 = 32, ending in a hash.
  assert.match(mcpServerNameFor("w".repeat(28), "shop"), /^w{23}_[0-9a-f]{8}$/);
  // A kind with no usable letters is replaced by a hash, which keeps two such kinds apart.
  assert.match(mcpServerNameFor("ws", "飞书"), /^ws_[0-9a-f]{8}$/);
  assert.notEqual(mcpServerNameFor("ws", "飞书"), mcpServerNameFor("ws", "钉钉"));
});

test("every server name is found again in the names of its tools", async () => {
  // The small alphabet makes runs of `_` frequent, the case that could blur the `__` separators.
  const id = fc.string({ unit: fc.constantFrom("a", "b", "c", "_", ".", "-", "😀"), maxLength: 30, size: "max" });
  await fc.assert(
    fc.property(id, id, (workspace, kind) => {
      const server = mcpServerNameFor(workspace, kind);
      assert.ok(/^[\w-]+$/.test(server) && server.length <= MCP_SERVER_NAME_MAX, server);
      // The tool contains `__` itself, so the split has to fall at the first separator after the
      // server name.
      assert.deepEqual(parseMcpToolName(`mcp__${server}__b__c`), { server, tool: "b__c" });
    }),
    { numRuns: 1000 },
  );
  for (const name of ["a__b", "mcp__a", "mcp____b", "mcp__a__"]) assert.equal(parseMcpToolName(name), undefined, name);
});

test("a grouping of duties is refused for its first problem", () => {
  // Each letter of a value is one role id. The ids on offer are a, b and c, with at most 2 in a
  // position.
  const cases: [Record<string, string>, string | undefined][] = [
    [{ 客服: "ab", 运营: "c" }, undefined],
    [{ " ": "a" }, "岗位名为空或太长"],
    [{ " 客服 ": "" }, "「客服」里一条职责都没有"],
    [{ 客服: "abc" }, "「客服」超过 2 条"],
    [{ 客服: "ax" }, "「x」不在推荐里"],
    [{ 客服: "ab", 运营: "a" }, "「a」出现了两次"],
    [{ 客服: "b" }, "漏了 a、c"],
  ];
  for (const [groups, reason] of cases) {
    const positions = Object.entries(groups).map(([name, ids]) => ({ name, role_ids: ids.split("") }));
    const verdict = checkSuggestedPositions(positions, ["a", "b", "c"], { max: 2 });
    assert.deepEqual(verdict, reason ? { ok: false, reason } : { ok: true });
  }
});

test("an oversized position is split into numbered ones", () => {
  const parts = (ids: string, max: number): string[] =>
    chunk({ name: "客服", role_ids: ids.split("") }, max).map(({ name, role_ids }) => `${name}=${role_ids.join("")}`);
  assert.deepEqual(parts("abc", 3), ["客服=abc"]);
  assert.deepEqual(parts("abcdefg", 3), ["客服 · 1=abc", "客服 · 2=def", "客服 · 3=g"]);
  // Five ids need two parts, and these come out as 3 and 2 rather than 4 and 1.
  assert.deepEqual(parts("abcde", 4), ["客服 · 1=abc", "客服 · 2=de"]);
});

test("junk makes none of them throw", async () => {
  const names = { bareToolName, cleanShortTitle, mcpServerNameFor, parseMcpToolName, splitNextSuggestion };
  await assertSurvivesJunk({ ...names, checkSuggestedPositions, chunk }, ["name", "role_ids", "max"]);
});

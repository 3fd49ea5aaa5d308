/*
 * Checks the functions that work on the text of a reply alone: they replace tool names, take a
 * headline, tell an announcement from an answer, and withdraw promises. Each test pairs inputs
 * that look alike but must be treated differently.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { humanizeToolNames, replyHeadline, toolWordZh } from "../../src/direct/index.ts";
import { retractRulePromises, RULE_RETRACTION } from "../../src/direct/replies/rule-promises.ts";
import { looksUnfinished } from "../../src/direct/replies/unfinished.ts";

test("tool names become words, with blanks only beside Latin text", () => {
  // A name without a word of its own loses its prefix, and its underscores become blanks. In the
  // third case the names are parts of longer words or have two prefixes, so they stay.
  const cases = [
    ["我用 `shop.get_order()` 查了", "我用「订单」查了"],
    ["used get_order and my.tool_x", "used 「订单」 and 「tool x」"],
    ["forget_order, get_orders, a.b.get_order", "forget_order, get_orders, a.b.get_order"],
  ] as const;
  for (const [text, words] of cases) assert.equal(humanizeToolNames(text, ["my.tool_x"]), words);
  assert.equal(toolWordZh("constructor"), "constructor");
});

test("a headline is the first sentence that has text, without markup", () => {
  // The dot in 12.50 ends no sentence. An emoji is two UTF-16 units but counts as one character:
  // 61 of them become 59 and an ellipsis, 60 in all.
  const cases = [
    [">\n## \n- **退了** [12.50](https://example.com) 元。其余不退。", "退了 12.50 元。"],
    ["结果如下：\n1. a", "结果如下"],
    ["😀".repeat(61), `${"😀".repeat(59)}…`],
    [" \n", undefined],
  ] as const;
  for (const [reply, headline] of cases) assert.equal(replyHeadline(reply), headline);
});

test("a reply is unfinished when it announces work, not when it reports or asks", () => {
  for (const text of [
    "",
    "好的，稍等。",
    "结果如下：",
    "有三条。接下来我查一下库存。",
    "Found it. Now let me check the stock.",
  ]) {
    assert.ok(looksUnfinished(text), text);
  }
  // The first opens like an announcement but reports something done. The others leave the next
  // word to the person: a question, a condition, and "Let me know", which isn't "let me check".
  for (const text of [
    "我先查了订单，已付款。",
    "我先查一下订单？",
    "你同意的话，我马上起草。",
    "Done. Let me know if it fits.",
  ]) {
    assert.ok(!looksUnfinished(text), text);
  }
});

test("promises of a rule give way to one retraction, and quotations and code stay", () => {
  const promise = "以后这类邮件我都会归档。";
  // The retraction takes the place of the first promise; the second just disappears, and the text
  // after it stays.
  assert.equal(retractRulePromises(`好。${promise}\n${promise}完。`), `好。${RULE_RETRACTION}\n完。`);
  // Quoted lines and code are kept to the letter, so the retraction goes below them.
  const quoted = `> ${promise}\n\`\`\`\n${promise}\n\`\`\``;
  assert.equal(retractRulePromises(quoted), `${quoted}\n\n${RULE_RETRACTION}`);
});

/*
 * Pins how image references are read out of chat text: notes in older messages, a yes to saving,
 * and mentions of attached images.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { imageMentions, legacyAttachedAssets, saysSaveToLibrary } from "@plenvaro/contracts/text";

test("the notes of older messages give their assets, and go only if one of them names any", () => {
  const invalid = " 看图（附图 1 张，已进品牌素材库：bad_id）";
  assert.deepEqual(legacyAttachedAssets(invalid), { text: invalid, asset_ids: [] });
  const notes = [
    "(Attached 1 image(s), saved to the brand library: dasset_b2)",
    "（附图 2 张，已进品牌素材库：dasset_a1、dasset_b2, bad_id）",
    "（dasset_a1 只改圈出的地方，遮罩：dasset_m1）",
  ];
  // Once a valid note is present, the one holding just bad_id goes too. Assets keep the order of
  // first mention without repeats, and the mask dasset_m1 is not among them.
  assert.deepEqual(legacyAttachedAssets(`${invalid}改一下${notes.join("\n")}`), {
    text: "看图改一下",
    asset_ids: ["dasset_b2", "dasset_a1"],
  });
});

test("an answer asks to save unless it refuses", () => {
  const asks = ["好的，存吧！", "存", "不错，保存一下", "把这张放进素材库", "Please SAVE them"];
  const others = ["", "好的", "不用保存", "先别存起来", "不要把它放进素材库", "don't save it", "库存多少"];
  assert.deepEqual([...asks, ...others].filter(saysSaveToLibrary), asks);
});

test("mentions count only images that are attached", () => {
  // With two images attached, 图3, 图123 and image 0 are out of range, and 图123 must not be read as
  // 图1.
  const text = "图3 图 2 [Image1] 图123 catt_bbbb catt_zzzz image 0";
  const mentions = imageMentions(text, ["catt_aaaa", "catt_bbbb"]).map(({ start, end, n }) => [
    text.slice(start, end),
    n,
  ]);
  assert.deepEqual(mentions, [
    ["图 2", 2],
    ["[Image1]", 1],
    ["catt_bbbb", 2],
  ]);
});

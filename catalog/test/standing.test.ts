/*
 * Runs the catalog's scoring, searches, text matching and notes, and the comparison of report
 * series and periods, on small made-up values. Entries from `entry` agree in kind, workspace and
 * use, so each case spells out only what it varies. The cases are independent of each other; only
 * the notes test keeps state, and there the order of calls matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type CatalogEntry,
  createCatalog,
  dice,
  findDuplicates,
  findSimilar,
  matchesText,
  samePeriod,
  score,
  similarSeries,
} from "../src/standing/index.ts";

function entry(id: string, title: string, more: Partial<CatalogEntry> = {}): CatalogEntry {
  // In use by default, because pairs leave out entries that no position uses. `more` is spread
  // last, so a case can still empty the list.
  const use = { used_by_positions: ["asg"], runs_30d: 0 };
  return {
    kind: "schedule",
    id,
    workspace_id: "a",
    title,
    summary: "",
    owner: "ann",
    layer: "personal",
    ...use,
    ...more,
  };
}

test("wording, time and target add up, within one kind", () => {
  const stock = entry("1", "Check the stock", { trigger: "cron:0 9 * * *" });
  // Another kind ends the comparison: title and trigger are the same here, yet nothing is scored.
  assert.deepEqual(score(stock, { ...stock, kind: "workflow" }), { similarity: 0, keys: [], reasons: [] });
  assert.deepEqual(score(stock, entry("2", "广告日报")), { similarity: 0, keys: ["kind"], reasons: [] });
  // The trigger counts as equal despite its capitals and the doubled space.
  assert.deepEqual(score(stock, entry("2", "check ads", { trigger: "CRON:0  9 * * *" })), {
    similarity: 0.7,
    keys: ["kind", "semantic", "trigger"],
    reasons: ["说的像是同一件事（check，词重合 50%）", "触发时机相同（cron:0 9 * * *）"],
  });
});

test("the searches leave out what is replaced, foreign or excluded, and pairs also what is unused", () => {
  const title = "每天检查库存";
  const entries = [
    entry("b", title),
    entry("a", "每天检查一下库存"),
    entry("unused", title, { used_by_positions: [] }),
    entry("replaced", title, { superseded_by: "a" }),
    entry("foreign", title, { workspace_id: "other" }),
    entry("unlike", "每天写广告日报"),
  ];
  // "unused" has the very title searched for, so only `exclude_id` keeps it out. "a" is expected
  // before "b", although "b" has the exact title and comes first in the list.
  const hits = findSimilar({ workspace_id: "a", kind: "schedule", title, exclude_id: "unused" }, entries);
  assert.deepEqual(
    hits.map((hit) => hit.entry.id),
    ["a", "b"],
  );
  assert.deepEqual(
    findDuplicates(entries).map(({ a, b }) => [a.id, b.id]),
    [["b", "a"]],
  );
});

test("a text matches as a part of title or id, or by all its words", () => {
  // A blank text matches everything, but a lone punctuation mark doesn't. Words may come in any
  // order, and "weekly ads" fails because "ads" is missing.
  const found = ["  ", "SCHED_7", "report weekly", "weekly ads", "！"].map((text) =>
    matchesText(entry("schedule:sched_7", "Weekly store report"), text),
  );
  assert.deepEqual(found, [true, true, true, false, false]);
});

test("notes add to each other, and only restoring takes a replacement back", async () => {
  const catalog = createCatalog({
    clock: { now: () => "2026-03-02T02:00:00.000Z" },
    sources: [() => [entry("s", "S")]],
  });
  catalog.record(entry("r", "R"));
  catalog.note({ workspace_id: "a", entry_id: "s", reason_for_duplicate: "another shop" });
  catalog.note({ workspace_id: "a", entry_id: "s", superseded_by: "r" });
  const noted = entry("s", "S", { reason_for_duplicate: "another shop" });
  // Unlike the searches, the list still shows a replaced entry.
  assert.deepEqual(await catalog.list("a"), [entry("r", "R"), { ...noted, superseded_by: "r" }]);
  catalog.restore("a", "s");
  // Strict equality needs the `superseded_by` key to be gone; one left as undefined would fail.
  assert.deepEqual(await catalog.list("a"), [entry("r", "R"), noted]);
});

test("report series and periods", () => {
  // By letter pairs, "aaaa" has "aa" three times and "aa" has it once: 2 × 1 / (3 + 1) = 0.5. Two
  // empty texts give 0, not the NaN of 0 / 0.
  assert.deepEqual([dice("aaaa", "aa"), dice("", "")], [0.5, 0]);
  const series: [string, string, boolean][] = [
    ["Ads Daily", "ads-daily", true],
    ["广告日报", "北美亚马逊店铺的广告日报", true],
    ["店周报", "北美亚马逊旗舰店周报", false],
    ["——", "——", false],
  ];
  for (const [a, b, isSimilar] of series) assert.equal(similarSeries(a, b), isSimilar, a);

  const report = (period: string, period_start?: string) => ({ series: "s", title: "t", period, period_start });
  assert.ok(samePeriod(report("2026-03-02"), report("2026年3月2日")));
  // A range that begins on the day is another period than the day itself.
  assert.ok(!samePeriod(report("2026-03-02"), report("2026-03-02 至 2026-03-08")));
  assert.ok(samePeriod(report("上周", "2026-03-02"), report("last week", "2026-03-02")));
  // An equal start isn't enough when one label means a week and the other a day.
  assert.ok(!samePeriod(report("上周", "2026-03-02"), report("2026-03-02", "2026-03-02")));
  assert.ok(!samePeriod(report(""), report("")));
});

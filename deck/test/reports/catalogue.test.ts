/*
 * Holds the built-in recipes to the tables they refer to. A prompt goes through matchRecipe to a
 * recipe, specFromRecipe turns that into a report spec, and the spec is validated and computed on
 * a context without data. The recipe words and dataset ids are checked as whole sets, so adding to
 * either table can fail here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { REPORT_RECIPES } from "../../src/reports/catalogue/recipes.ts";
import { DATASET_BY_ID } from "../../src/reports/datasets/dataset-table.ts";
import {
  computeReport,
  DEFAULT_REPORTS,
  matchRecipe,
  specFromRecipe,
  validateReportSpec,
} from "../../src/reports/index.ts";
import { context, NOW } from "../blocks/contexts.ts";

const input = { id: "draft_1", at: NOW, prompt: "问一句" };

test("every built-in report and recipe is valid, has somebody to compute it, and renders without data", () => {
  for (const spec of [...DEFAULT_REPORTS, ...REPORT_RECIPES.map((recipe) => specFromRecipe(recipe, input))]) {
    assert.deepEqual(validateReportSpec(spec), [], spec.title);
    assert.ok(spec.compute_roles.length > 0, spec.title);
    const report = computeReport(spec, context());
    // JSON.stringify writes a NaN number as null and drops undefined properties, so these words
    // are caught where they got into a text.
    assert.doesNotMatch(JSON.stringify(report), /这一块还没有|NaN|undefined/, spec.title);
  }
});

test("every dataset can be asked for, and no recipe is hidden by an earlier one", () => {
  const charted = REPORT_RECIPES.flatMap(({ chart }) => ("dataset" in chart ? chart.dataset : []));
  // The sorted lists are compared whole: a dataset charted by two recipes fails just like one that
  // none charts.
  assert.deepEqual(charted.toSorted(), [...DATASET_BY_ID.keys()].toSorted());
  for (const { id, words } of REPORT_RECIPES) for (const word of words) assert.equal(matchRecipe(word)?.id, id, word);
});

test("a sentence finds the narrowest recipe", () => {
  const cases = [
    ["加一块：分新老客", "customers"],
    ["订单都是从哪来的", "channels"],
    ["红人带来了多少订单", "kol-attribution"],
    ["How are SALES doing?", "sales"],
    ["今天天气怎么样", undefined],
  ] as const;
  for (const [prompt, id] of cases) assert.equal(matchRecipe(prompt)?.id, id, prompt);
});

test("a spec from a recipe can be computed by its duty and by its position's roles", () => {
  const recipe = matchRecipe("销售");
  assert.ok(recipe);
  assert.partialDeepStrictEqual(specFromRecipe(recipe, input), {
    origin: "ai",
    headline: "sales",
    created: { at: NOW, prompt: "问一句" },
  });
  // The asked duty becomes the report's only one, while compute_roles also gets the position's
  // other roles, after the duty.
  const { duties, compute_roles } = specFromRecipe(recipe, { ...input, position: "pr", duty: "pr.press" });
  assert.deepEqual([duties, compute_roles], [["pr.press"], ["pr.press", "pr.monitoring", "pr.reddit"]]);
});

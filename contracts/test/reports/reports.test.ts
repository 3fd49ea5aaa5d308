import assert from "node:assert/strict";
import { test } from "node:test";
import {
  chartFallbackMarkdown,
  diagnosticCaseContextFacts,
  diagnosticCaseInstruction,
  header,
  type PositionWeeklyReport,
  positionWeeklyReportMarkdown,
  positionWeeklyReportPlainMarkdown,
  renderReportChartSvg,
  type ReportChart,
  startDrawing,
  weeklyModulesPresent,
} from "@plenvaro/contracts/reports";
import sharp from "sharp";
import { assertSurvivesJunk } from "../junk.ts";

function chartOf(kind: string, values: number[], title = "销量"): ReportChart {
  const points = values.map((value, index) => ({ label: `<${index}>\0\ud83d`, value, previous: 1 }));
  return { id: "sales", kind: kind as ReportChart["kind"], title, unit: "件", points };
}

const EMPTY: PositionWeeklyReport = {
  schema_version: 1,
  position_id: "pos_1",
  position_name: "客服",
  week: { from_date: "2026-03-02", to_date: "2026-03-08", label: "3月2日–3月8日", tz: "Asia/Shanghai" },
  generated_at: "2026-03-09T00:00:00Z",
  empty: true,
};

test("every kind of chart is drawn by a strict SVG reader, whatever its title and values", async () => {
  for (const kind of ["kpi", "bar", "trend"]) {
    for (const values of [[], [0], [-5, -2], [3, -8, 0, 12.5, 7], [1.7e308, -1.7e308], Array<number>(400).fill(1)]) {
      const { svg, width, height } = renderReportChartSvg(chartOf(kind, values, 'A&B <"x">'));
      assert.ok(svg.includes('aria-label="A&amp;B &lt;&quot;x&quot;&gt;（件）"'));
      assert.doesNotMatch(svg, /NaN|Infinity|="-/);
      const { data, info } = await sharp(Buffer.from(svg)).raw().toBuffer({ resolveWithObject: true });
      assert.deepEqual([info.width, info.height], [width, height]);
      const hasNegativeBar = data.includes(Buffer.from("c93f36ffc93f36ff", "hex"));
      assert.equal(hasNegativeBar, kind === "bar" && values.some((value) => value < 0));
    }
  }
});

test("a figure reads as what it is: not as 0, not cut by the edge, not under a bar or another figure", async (t) => {
  const svgOf = (kind: string, values: number[]) => renderReportChartSvg(chartOf(kind, values)).svg;
  const colorsIn = async (svg: string, left: number, width: number, height: number) => {
    const strip = await sharp(Buffer.from(svg)).extract({ left, top: 84, width, height }).raw().toBuffer();
    return new Set(strip.toString("hex").match(/.{8}/g));
  };
  await t.test("small", () => assert.match(svgOf("bar", [0.004]), />0\.004</));
  await t.test("long, on an axis", async () =>
    assert.deepEqual([...(await colorsIn(svgOf("trend", [2_234_567_891.25]), 0, 12, 180))], ["ffffffff"]),
  );
  await t.test("long, beside a bar", async () =>
    assert.ok(!(await colorsIn(svgOf("bar", [123_456_789_012_345]), 560, 130, 30)).has("2f6bdfff")),
  );
  await t.test("close to zero", () => assert.doesNotMatch(svgOf("trend", [-1, 1000]), />0</));
});

test("an unknown kind is a trend, the theme picks the colours, and a subtitle takes 24 units", () => {
  const trend = renderReportChartSvg(chartOf("trend", [1, 2]));
  assert.deepEqual(renderReportChartSvg(chartOf("pie", [1, 2])), trend);
  assert.notEqual(renderReportChartSvg(chartOf("trend", [1, 2]), { theme: "dark" }).svg, trend.svg);
  const ctx = startDrawing("light");
  assert.equal(header(ctx, { title: "长".repeat(99), unit: "件" }, "最新") - header(ctx, { title: "a" }), 24);
  assert.match(ctx.fragments.join(""), />长{36}…<.*>单位：件 · 最新</);
});

test("a module without content is not present", () => {
  const report = { ...EMPTY, advisor: { items: [] }, summary: [], business: { charts: [] }, funnel: { stages: [] } };
  assert.deepEqual(weeklyModulesPresent(report), ["funnel", "advisor"]);
  assert.equal(positionWeeklyReportPlainMarkdown(EMPTY), "# 客服 周报（3月2日–3月8日）\n\n这一周没有可以汇报的内容。");
});

test("each chart has its own placeholder, which the plain form turns into a table", () => {
  const report: PositionWeeklyReport = {
    ...EMPTY,
    summary: ["见\n[[图表:funnel]]"],
    funnel: { stages: [{ label: "收|发", count: 1200 }] },
    credits: { total: 30, previous_total: 42, by_purpose: { draft: 30 } },
    business: { charts: [{ ...chartOf("kpi", []), id: "funnel" }] },
    advisor: { items: [{ title: "新标题", advice: "keep", reason: "已转正" }] },
  };
  const { markdown, charts } = positionWeeklyReportMarkdown(report);
  assert.deepEqual(markdown.match(/^\[\[.*/gm), ["[[图表:funnel]]", "[[图表:credits]]", "[[图表:funnel-3]]"]);
  assert.deepEqual(
    charts.map(({ id }) => id),
    ["funnel", "credits", "funnel-3"],
  );
  const plain = positionWeeklyReportPlainMarkdown(report);
  const lines = [
    "- 见 [[图表:funnel]]",
    "| 收\\|发 | 1,200 |",
    "本周共花 30 积分，较上期 -12。",
    "| 写稿 | 30 |",
    "暂无数据",
  ];
  for (const line of [...lines, "- 新标题（建议保留）：已转正"]) assert.ok(plain.split("\n").includes(line), line);
  assert.doesNotMatch(plain, /^\[\[/m);
  assert.deepEqual(positionWeeklyReportMarkdown(report, { modules: ["credits"] }).markdown.match(/^## .*/gm), [
    "## 花销",
  ]);
});

test("a diagnostic case lists what is known, within bounds, and asks by its kind", () => {
  const brief = { kind: "idle_run", title: " 早报\n 任务", occurred_at: "2026-03-02" };
  const facts = Array.from({ length: 50 }, (_, index) => ({ k: `k${index}`, v: index === 0 ? " " : "v" }));
  const details = { draft_text: "x".repeat(600), card_id: " ", run_id: " run_1 ", tried: ["重试", "换号"], facts };
  const rows = diagnosticCaseContextFacts({ ...brief, ...details });
  assert.equal(rows.length, 40);
  assert.deepEqual(
    rows.slice(0, 7).map(({ k, v }) => `${k}=${v}`),
    [
      "问题类型=定时任务连续空跑",
      "事由= 早报\n 任务",
      "发生时间=2026-03-02",
      "运行 ID=run_1",
      `当时提交 / 失败草稿=${"x".repeat(480)}`,
      "已尝试的恢复路径=重试；换号",
      "k1=v",
    ],
  );
  assert.match(diagnosticCaseInstruction(brief), /^请结合随附「早报 任务」.*连续空跑/);
  assert.match(diagnosticCaseInstruction({ ...brief, kind: "send_failed" }), /具体死因/);
});

test("junk makes no renderer throw", async () => {
  const charts = "id kind title unit points label value previous theme charts";
  const reports =
    "summary funnel stages credits total by_purpose anomalies items business rapport advisor week modules";
  await assertSurvivesJunk(
    {
      chartFallbackMarkdown,
      diagnosticCaseContextFacts,
      diagnosticCaseInstruction,
      positionWeeklyReportPlainMarkdown,
      renderReportChartSvg,
      weeklyModulesPresent,
    },
    `${charts} ${reports} tried facts k v`.split(" "),
  );
});

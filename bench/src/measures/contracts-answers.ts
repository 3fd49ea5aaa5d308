/*
 * Runs functions for answers, run titles and weekly reports on texts that are built to be slow to
 * parse. The checks give each function the same shape, one string in, and go with the traps to the
 * shared helper that makes the measures.
 */
import * as genui from "@plenvaro/contracts/genui";
import { positionWeeklyReportPlainMarkdown, renderReportChartSvg } from "@plenvaro/contracts/reports";
import * as runs from "@plenvaro/contracts/runs";
import { hostileTextMeasures, type Trap } from "../hostile-text.ts";

const REPORT = {
  schema_version: 1,
  position_id: "pos_1",
  position_name: "客服",
  week: { from_date: "2026-03-02", to_date: "2026-03-08", label: "本周", tz: "UTC" },
  generated_at: "2026-03-09T00:00:00Z",
  empty: false,
} as const;

const CHECKS: Record<string, (outside: string) => unknown> = {
  unlink: genui.unlink,
  splitAnswer: genui.splitAnswer,
  genuiFencesToIm: genui.genuiFencesToIm,
  splitGenuiReply: genui.splitGenuiReply,
  cleanShortTitle: runs.cleanShortTitle,
  splitNextSuggestion: runs.splitNextSuggestion,
  mcpServerNameFor: (outside) => runs.mcpServerNameFor(outside, "shop"),
  // With no points, the title is the only text that varies here.
  renderReportChartSvg: (title) => renderReportChartSvg({ id: "a", kind: "bar", title, points: [] }),
  // The outside text becomes the single summary line of an otherwise fixed report.
  positionWeeklyReportPlainMarkdown: (line) => positionWeeklyReportPlainMarkdown({ ...REPORT, summary: [line] }),
};

/**
 * Many pairs hold a mark that is opened and not closed, such as a link or a fence, which can make
 * a parser search to the end again and again.
 */
const TRAPS: Trap[] = [
  ["a", " "],
  ["a\n", " \n"],
  ["a", "。"],
  ["a", "”"],
  ["a", "* "],
  ["", "!["],
  ["", "[a]("],
  ["[a](", "()"],
  ["", "[[a](x)"],
  ["", "<next>"],
  ["<next>", "</next"],
  ["```", " "],
  ["", "```kiv-ui\n"],
  ["", "```kiv-ui-reply\n"],
  ["", '```kiv-ui\n{"type":"button","label":"a"}\n```\n'],
];

export const measures = hostileTextMeasures(CHECKS, TRAPS);

/*
 * Looks up the headline, the metric keys and the dataset ids of a report spec in the metric and
 * dataset tables, and gathers one Chinese sentence for each miss, headline first; an empty array
 * means that every name was found.
 */
import { DATASET_BY_ID } from "./datasets/dataset-table.ts";
import { METRIC_BY_KEY } from "./metrics/metric-table.ts";
import type { ReportBlock, ReportSpec } from "./report-spec.ts";

/** What the spec names that no table has, one sentence each. */
export function validateReportSpec({ headline, blocks }: ReportSpec): string[] {
  const ofHeadline = METRIC_BY_KEY.has(headline) ? [] : [`头条数不在指标表里：${headline}`];
  return [...ofHeadline, ...blocks.flatMap(problemsOf)];
}

function problemsOf(block: ReportBlock): string[] {
  // A key that is unknown and listed twice gives its sentence twice.
  if (block.kind === "kpis") return block.metrics.flatMap(problemsOfMetric);
  if (block.kind === "trend") return problemsOfMetric(block.metric);
  return DATASET_BY_ID.has(block.dataset) ? [] : [`没有这个数据集：${block.dataset}`];
}

function problemsOfMetric(key: string): string[] {
  return METRIC_BY_KEY.has(key) ? [] : [`没有这个指标：${key}`];
}

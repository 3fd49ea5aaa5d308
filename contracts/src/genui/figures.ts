/*
 * Rebuilds the raw data of tables and charts as nodes of bounded size, and gives undefined when
 * too little is left to show. Fields are picked one by one, so unknown ones don't get through. A
 * table needs a named column and a row, a chart a labelled series with a finite value. Nested
 * details are filtered by the callback that the caller passes in.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { isFiniteNumber, listOf, recordsOf, textOf } from "../text/lenient.ts";
import { CELL_TYPES, CHART_KINDS, type ChartNode, GENUI_LIMITS, type GenuiNode, type TableNode } from "./spec.ts";
import { definedOf, fieldId, flag, integerIn, oneOf, present, type RawNode, shownText, shownTitle } from "./values.ts";

type Series = ChartNode["series"][number];

/** `childrenOf` filters the nodes that a row unfolds to. */
export function tableOf(raw: RawNode, childrenOf: (items: unknown) => GenuiNode[]): TableNode | undefined {
  // A column without a usable title keeps its place as "", so the cells after it stay under their
  // own headings.
  const columns = listOf(raw.columns ?? raw.headers)
    .slice(0, GENUI_LIMITS.tableColumns)
    .map((column) => shownTitle(column) ?? "");
  if (columns.every((column) => column === "")) return undefined;
  // Each row is read by column index, which gives all rows the same width and leaves extra cells
  // out.
  const rows = listOf(raw.rows ?? raw.data)
    .filter((row) => Array.isArray(row))
    .slice(0, GENUI_LIMITS.tableRows)
    .map((row) => columns.map((_, column) => cellOf(row[column])));
  if (rows.length === 0) return undefined;
  const types = listOf(raw.types);
  // null holds the place of a row that unfolds to nothing.
  const details = rows.map((_, row) => {
    const children = childrenOf(listOf(raw.details)[row]);
    return children.length > 0 ? children : null;
  });
  return {
    type: "table",
    columns,
    rows,
    ...present({
      title: shownTitle(raw.title),
      types: types.length > 0 ? columns.map((_, column) => oneOf(CELL_TYPES, types[column]) ?? "text") : undefined,
      total: flag(raw.total),
      export: flag(raw.export),
      filter: fieldId(raw.filter),
      sortField: fieldId(raw.sortField),
      filterColumn: integerIn(raw.filterColumn, 0, columns.length - 1),
      details: details.some((children) => children !== null) ? details : undefined,
    }),
  };
}

/** A series' data are records of `label` and `value`, or bare numbers that the chart's `labels` name. */
export function chartOf(raw: RawNode): ChartNode | undefined {
  const labels = listOf(raw.labels);
  // Unusable series go before the cut, so they don't take the place of good ones.
  const series = definedOf(recordsOf(raw.series).map((one) => seriesOf(one, labels))).slice(0, GENUI_LIMITS.series);
  if (series.length === 0) return undefined;
  const kind = oneOf(CHART_KINDS, raw.kind) ?? "bar";
  return { type: "chart", kind, ...present({ title: shownTitle(raw.title), unit: shownTitle(raw.unit) }), series };
}

function cellOf(value: unknown): string | number {
  if (isFiniteNumber(value)) return value;
  return typeof value === "boolean" ? String(value) : (shownText(value) ?? "");
}

function seriesOf(raw: RawNode, labels: unknown[]): Series | undefined {
  const label = textOf(raw.label).length <= GENUI_LIMITS.title ? shownTitle(raw.label) : undefined;
  const data = listOf(raw.data)
    .slice(0, GENUI_LIMITS.points)
    .flatMap((entry, index) => {
      // The index counts entries as given: with labels ["Q1", "Q2"] and data [5, "x", 7], 5 is
      // named "Q1", "x" is dropped, and 7, which has no label, is named "3".
      const { label: name, value } = isRecord(entry) ? entry : { label: labels[index], value: entry };
      const shown = isFiniteNumber(name) ? String(name) : shownTitle(name);
      return isFiniteNumber(value) ? [{ label: shown ?? String(index + 1), value }] : [];
    });
  return label !== undefined && data.length > 0 ? { label, data } : undefined;
}

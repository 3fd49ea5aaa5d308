import type { Component } from "../components.ts";
import type { DataSourceId } from "../data-sources.ts";
import type { NumberFormat } from "../payloads.ts";
import { queryDef } from "../queries/registry.ts";
import { tileSpec } from "./tile-catalogue.ts";

/** A named query, and how the desk shows its answer. */
export interface BlockDef {
  id: string;
  source: DataSourceId;
  component: Component;
  query: string;
  title: string;
  /** The share of the page's width that it takes. */
  width: "quarter" | "half" | "full";
  /** Of a single figure. */
  format?: NumberFormat;
}

/** The source is taken from the query, since the right to see a block is checked against it. */
export function block(component: Component, query: string, title: string, width: BlockDef["width"] = "half"): BlockDef {
  return { id: query, source: queryDef(query).source, component, query, title, width };
}

/** Single figures, under the names that they have as tiles. */
export function stats(...tileIds: string[]): BlockDef[] {
  return tileIds
    .map(tileSpec)
    .map(({ query, label, format }) => ({ ...block("stat", query, label, "quarter"), format }));
}

export interface ScalarPayload {
  value: number;
  previous: number;
  /** Absent where `previous` is 0. */
  delta_pct?: number;
  /** Oldest first. */
  spark: number[];
  currency?: string;
}

/** A figure that nobody knows is the empty text, never 0. */
export type Cell = string | number;

/** It may hold more keys than there are columns: pinning and export keep them. */
export type Row = Record<string, Cell>;

export type NumberFormat = "money" | "ratio" | "count" | "percent";

export interface Column {
  key: string;
  label: string;
  align?: "right";
  format?: NumberFormat;
}

export interface Footer {
  text: string;
  href?: string;
  link_label?: string;
}

export interface TablePayload {
  columns: Column[];
  rows: Row[];
  footer?: Footer;
}

export interface SeriesPayload {
  /** Local dates, oldest first. */
  x: string[];
  series: { key: string; label: string; values: number[] }[];
  currency?: string;
}

export interface ListPayload {
  rows: Row[];
}

export type Payload = ScalarPayload | TablePayload | SeriesPayload | ListPayload;

export function textColumn(key: string, label: string): Column {
  return { key, label };
}

export function numberColumn(key: string, label: string, format?: NumberFormat): Column {
  return { key, label, align: "right", ...(format !== undefined && { format }) };
}

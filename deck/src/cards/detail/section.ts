/**
 * The union that the section builders return, told apart by the literal `kind`, which also fixes
 * the type of `rows`. All members share the fields of `Section`; only a table adds `columns`.
 */
export type DetailSection = DiffSection | KvSection | ThreadSection | ChecksSection | TableSection;

interface Section<Kind extends string, Row> {
  id: string;
  kind: Kind;
  title: string;
  rows: Row[];
  summary?: string;
  default_open?: boolean;
}

export type DiffSection = Section<"diff", DiffRow>;
export type KvSection = Section<"kv", KvRow>;
export type ThreadSection = Section<"thread", ThreadRow>;
export type ChecksSection = Section<"checks", CheckRow>;

/**
 * Each row has one cell per column, in the order of `columns`, with null where a record lacks the
 * field.
 */
export interface TableSection extends Section<"table", TableCell[]> {
  columns: string[];
}

/**
 * An empty `before` or `after` also stands for a side where the field is missing or null.
 */
export interface DiffRow {
  field: string;
  before: string;
  after: string;
}

export interface KvValue {
  value: string;
  /** Too long for one line. */
  wrap?: true;
}

export interface KvRow extends KvValue {
  label: string;
}

export type ThreadRole = "inbound" | "outbound" | "system" | "context";

export interface ThreadRow {
  role: ThreadRole;
  text: string;
  from?: string;
  subject?: string;
  at?: string;
}

export type CheckStatus = "pass" | "warn" | "fail";

export interface CheckRow {
  label: string;
  status?: CheckStatus;
  detail?: string;
}

export type TableCell = string | number | boolean | null;

import type { LocalizedText, PositionDuty } from "@plenvaro/roles";

/** A post in one brand, made of duties. */
export interface Position {
  /** A packaged position keeps the id of its template. */
  id: string;
  version: string;
  name: LocalizedText;
  /** In the order in which they are shown. */
  roles: PositionDuty[];
  source: "bundled" | "custom";
  icon?: string;
  supervisor_person_id?: string;
  /** On a fork: the packaged position whose place it has taken. */
  from_template?: string;
  /** The role splits that have been applied, as "<role id>@<major>". */
  split_heirs_done?: string[];
  /** The ids of the back-fills that have been applied. */
  seed_backfills_done?: string[];
}

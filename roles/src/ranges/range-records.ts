import { randomBytes } from "node:crypto";
import type { Clock, Store } from "@plenvaro/core";
import type { Assignment } from "../assignments/assignment.ts";
import { RoleError } from "../role-error.ts";
import type { ProductLineRule } from "./product-rule.ts";
import type { RangeRef } from "./range.ts";

/** What range groups and product lines have in common. */
interface NamedRange {
  id: string;
  workspace_id: string;
  name: string;
  created_at: string;
  updated_at: string;
  /** Where a copy that a join brought in came from. */
  origin?: { workspace_id: string; person_id: string };
  /** The record that replaces this one. While it is set, this one is read-only. */
  superseded_by?: string;
  created_by?: string;
}

/** A set of ranges that an assignment can hold as a whole. Users call it a brand. */
export interface RangeGroup extends NamedRange {
  members: RangeRef[];
}

/** A slice of the products of one store, platform account or market. */
export interface ProductLine extends NamedRange {
  parent: RangeRef;
  rule: ProductLineRule;
}

export type NamedRangeInput = Pick<NamedRange, "workspace_id" | "name" | "origin" | "superseded_by" | "created_by"> & {
  id?: string;
};

interface Wording {
  noun: string;
  nameless: string;
  missing: string;
}

export interface RangeRecordsOptions<Entry> {
  store: Store;
  clock: Clock;
  table: string;
  idPrefix: string;
  wording: Wording;
  /** The live assignments that hold a record. */
  holdersOf: (record: Entry) => Assignment[];
}

/** The operations that are the same for range groups and product lines. */
export interface SharedRangeOperations<Entry> {
  get(id: string): Entry | undefined;
  /** Oldest first, the superseded ones too. */
  list(workspace_id: string): Entry[];
  /** The live assignments that hold it. */
  assignments(id: string): Assignment[];
  /** Without `by`, the record becomes editable again. */
  supersede(id: string, by?: string): Entry;
  delete(id: string): void;
}

export function createRangeRecords<Entry extends NamedRange>(options: RangeRecordsOptions<Entry>) {
  const { store, clock, table, idPrefix, wording, holdersOf } = options;
  const records = store.records(table, ({ workspace_id }: Entry) => ({ workspace_id }));

  function found(id: string, workspace_id?: string): Entry {
    const record = records.get(id);
    if (record && (workspace_id === undefined || record.workspace_id === workspace_id)) return record;
    throw new RoleError("not_found", `${wording.missing}：${id}`);
  }

  function checkedName(name: string): string {
    if (name.trim() === "") throw new RoleError("invalid_input", wording.nameless);
    return name.trim();
  }

  function put(record: Entry): Entry {
    records.put(record);
    return record;
  }

  const shared: SharedRangeOperations<Entry> = {
    get: (id) => records.get(id),
    list: (workspace_id) => records.list({ workspace_id }),

    assignments(id) {
      const record = records.get(id);
      return record ? holdersOf(record) : [];
    },

    supersede(id, by) {
      const record = { ...found(id), updated_at: clock.now() };
      if (by === id) throw new RoleError("invalid_input", "一条东西不能取代它自己");
      delete record.superseded_by;
      return put(by === undefined ? record : { ...record, superseded_by: by });
    },

    delete(id) {
      const record = found(id);
      const { length } = holdersOf(record);
      if (length > 0) {
        throw new RoleError("conflict", `还有 ${length} 个岗位挂着「${record.name}」。先把它们改挂别的范围再删。`);
      }
      store.database.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id);
    },
  };

  return {
    shared,
    found,
    put,

    /** The common fields of a record that is about to be created. */
    begun({ id = `${idPrefix}_${randomBytes(8).toString("hex")}`, ...input }: NamedRangeInput): NamedRange {
      if (records.get(id)) throw new RoleError("conflict", `${wording.noun}${id} 已经有了`);
      const { workspace_id, name, origin, superseded_by, created_by } = input;
      const at = clock.now();
      return {
        id,
        workspace_id,
        name: checkedName(name),
        created_at: at,
        updated_at: at,
        ...(origin && { origin: { ...origin } }),
        ...(superseded_by !== undefined && { superseded_by }),
        ...(created_by !== undefined && { created_by }),
      };
    },

    editable(id: string): Entry {
      const record = found(id);
      if (record.superseded_by === undefined) return record;
      const advice = "要改去公司那条上提一张「提议修改」。";
      throw new RoleError("conflict", `「${record.name}」已经并进公司那份了，这里只能看。${advice}`);
    },

    edited(record: Entry, { name, origin }: Partial<Pick<NamedRange, "name" | "origin">>): Entry {
      return {
        ...record,
        ...(name !== undefined && { name: checkedName(name) }),
        ...(origin && { origin: { ...origin } }),
        updated_at: clock.now(),
      };
    },
  };
}

/** The record that stands for `id` now: the last one that its successors lead to. */
export function resolveChain<Entry extends Pick<NamedRange, "id" | "superseded_by">>(
  id: string,
  get: (id: string) => Entry | undefined,
): Entry | undefined {
  const seen = new Set<string>();
  let record = get(id);
  while (record?.superseded_by !== undefined && !seen.has(record.id)) {
    seen.add(record.id);
    record = get(record.superseded_by) ?? record;
  }
  return record;
}

/*
 * Reads and replaces a brand's row edits for one target, which is either a rules table or a list
 * of a role. Both operations start from the official rows and lay the edits over them, so the
 * official rows themselves stay untouched.
 */
import { ApiError } from "@plenvaro/api";
import type { ContentRow, RowEditsPort } from "@plenvaro/api/routes/content/port";
import { BUNDLED_ROLES } from "@plenvaro/roles";
import { applyRoleContent } from "@plenvaro/roles/documents";
import type { Brand } from "../../assembly/brand.ts";
import { nameOfItem } from "../packs.ts";
import { setRowEdits } from "./choices.ts";
import type { OfficialContext } from "./context.ts";
import { applyItemEdits, roleListOf } from "./rows.ts";

/** A brand's own changes to content tables and to the lists of roles, which stay when the official rows are updated. */
export function createRowEditDesk(official: OfficialContext, brand: Brand): RowEditsPort {
  const { effects } = official;

  function baseRows(target: string): readonly ContentRow[] {
    const named = roleListOf(target);
    if (named && BUNDLED_ROLES.get(named.role_id)) {
      if (brand.id === brand.server.startup.workspace_id) return effects.baseList(named.role_id, named.list);
      throw new ApiError("forbidden", "职责的内容是所有品牌共用的，要在第一个品牌里改");
    }
    // An unknown role or list ends up here too, with no rows. An empty table is reported as not
    // found, just like a missing one.
    const rows = target.startsWith("rules:") ? effects.baseTable(brand.id, nameOfItem(target)) : [];
    if (rows.length === 0) throw new ApiError("not_found", `没有这张表：${target}`);
    return rows;
  }

  const get: RowEditsPort["get"] = (target) => {
    const base = baseRows(target);
    const edits = effects.rowEdits(brand.id, target);
    return { target, edits, rows: applyItemEdits(base, edits) };
  };

  return {
    get,
    set(target, edits) {
      // Finding the base rows first means that an unknown or forbidden target throws before
      // anything is stored.
      const rows = applyItemEdits(baseRows(target), edits);
      const named = roleListOf(target);
      const role = named && BUNDLED_ROLES.get(named.role_id);
      // It throws for rows that the role would refuse.
      if (role) applyRoleContent(role, { [named.list]: rows });
      setRowEdits({ official, brand }, target, edits);
      // Reads the edits back after storing them, so the answer has the same shape as `get`.
      return get(target);
    },
  };
}

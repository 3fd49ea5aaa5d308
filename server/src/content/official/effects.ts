/*
 * Turns applied content items, and people's row edits, into what the server runs on: registered
 * roles, personas of positions and content tables. A change arrives through `carryOut` or
 * `followRowEdits`. Roles are rebuilt and registered at once, while personas and tables are only
 * dropped from their caches and computed again on the next read. Reads go through `applied`, which
 * checks the stored files, and fall back to the bundled content where nothing usable is applied.
 */
import type { ContentRow, RowEdit } from "@plenvaro/api/routes/content/port";
import { builtinContentTableRows } from "@plenvaro/contracts/content";
import {
  BUNDLED_ROLES,
  type Persona,
  type PositionContent,
  type RoleContent,
  type RoleDefinition,
} from "@plenvaro/roles";
import { applyPositionContent, applyRoleContent } from "@plenvaro/roles/documents";
import type { ContentStore } from "@plenvaro/skills/content";
import type { Server } from "../../assembly/server.ts";
import { appliedItems, nameOfItem } from "../packs.ts";
import type { SkillBases } from "../skill-bases.ts";
import { readRecord } from "./brand-record.ts";
import { type Payload, payloadOf, shippedPosition } from "./payloads.ts";
import { applyItemEdits, ROLE_LISTS, type RoleList, roleListOf, roleTarget, rulesTarget } from "./rows.ts";

/**
 * What applied content, with people's edits over it, does to the running server. All brands share one set of roles and
 * packaged positions, so their content is that of the startup brand.
 */
export class Effects {
  private readonly server: Server;
  private readonly store: ContentStore;
  private readonly bases: SkillBases;
  /**
   * Workspace of the startup brand. Role and position content is read from here, whichever brand
   * asks.
   */
  private readonly boot: string;
  /**
   * By position id. A stored `undefined` means that the lookup was made and found nothing.
   */
  private readonly personas = new Map<string, Persona | undefined>();
  /**
   * By workspace and table, also with `undefined` for a table that the brand has not made its own.
   */
  private readonly tables = new Map<string, ContentRow[] | undefined>();

  constructor(server: Server, store: ContentStore, bases: SkillBases) {
    this.server = server;
    this.store = store;
    this.bases = bases;
    this.boot = server.startup.workspace_id;
  }

  /**
   * Edits need a pass of their own, because a role may have edited lists without any applied
   * `role_content` item, and the loop over applied items would then not register it.
   */
  restore(workspace_id: string): void {
    for (const [item_id] of appliedItems(this.store, workspace_id)) this.carryOut(workspace_id, item_id);
    if (workspace_id !== this.boot) return;
    for (const target of Object.keys(this.editsIn(workspace_id))) this.followRowEdits(target);
  }

  /** After the item's version in use has changed. Knowledge is imported once, and has no such effect. */
  carryOut(workspace_id: string, item_id: string): void {
    const name = nameOfItem(item_id);
    if (item_id.startsWith("skill:")) this.bases.write(workspace_id, name);
    else if (item_id.startsWith("position_content:")) this.personas.delete(name);
    else if (item_id.startsWith("rules:")) this.tables.clear();
    else if (item_id.startsWith("role_content:") && workspace_id === this.boot) this.registerRole(name);
  }

  /**
   * A target that is no role list concerns a table, and the whole table cache goes, for all
   * workspaces.
   */
  followRowEdits(target: string): void {
    const role_id = roleListOf(target)?.role_id;
    if (role_id === undefined) this.tables.clear();
    else this.registerRole(role_id);
  }

  /** Nothing where the brand has neither official rows nor edits. */
  tableRows(workspace_id = this.boot, table: string): ContentRow[] | undefined {
    // An unknown workspace is answered before the cache, so no entry is left behind for it.
    if (!this.server.identity.getWorkspace(workspace_id)) return undefined;
    const key = `${workspace_id}\0${table}`;
    // Asks `has` rather than testing the value, since a cached `undefined` is a valid answer and
    // would otherwise be computed on every read.
    if (!this.tables.has(key)) {
      const edits = this.rowEdits(workspace_id, rulesTarget(table));
      // Edits alone are enough: they then lie over the built-in rows that `baseTable` falls back
      // to.
      const isOwn = edits.length > 0 || this.applied(workspace_id, "rules", table) !== undefined;
      this.tables.set(key, isOwn ? applyItemEdits(this.baseTable(workspace_id, table), edits) : undefined);
    }
    return this.tables.get(key);
  }

  /** Nothing unless official content gives one. */
  positionPersona(position_id: string): Persona | undefined {
    if (!this.personas.has(position_id)) {
      const { persona } = this.positionContent(position_id);
      const shipped = persona === undefined ? undefined : shippedPosition(position_id);
      this.personas.set(position_id, shipped && applyPositionContent(shipped, { persona }).persona);
    }
    return this.personas.get(position_id);
  }

  positionContent(position_id: string): PositionContent {
    return this.applied(this.boot, "position_content", position_id)?.content ?? {};
  }

  roleContent(role_id: string): RoleContent {
    return this.applied(this.boot, "role_content", role_id)?.content ?? {};
  }

  /** Without anybody's edits. */
  baseTable(workspace_id: string, table: string): readonly ContentRow[] {
    return this.applied(workspace_id, "rules", table)?.rows ?? builtinContentTableRows(table) ?? [];
  }

  /** Without anybody's edits. */
  baseList(role_id: string, list: RoleList): readonly ContentRow[] {
    // An empty list in the applied content counts as given, and hides the bundled one.
    return this.roleContent(role_id)[list] ?? BUNDLED_ROLES.get(role_id)?.[list] ?? [];
  }

  rowEdits(workspace_id: string, target: string): RowEdit[] {
    return this.editsIn(workspace_id)[target] ?? [];
  }

  private editsIn(workspace_id: string): Record<string, RowEdit[]> {
    return readRecord(this.server.brands.forWorkspace(workspace_id)).item_edits;
  }

  private registerRole(role_id: string): void {
    // A role that is not bundled has nothing to lay content over and is passed by.
    const shipped = BUNDLED_ROLES.get(role_id);
    if (shipped) this.server.roles.roles.register(this.roleInForce(shipped));
  }

  private roleInForce(shipped: RoleDefinition): RoleDefinition {
    const content = this.roleContent(shipped.id);
    const lists = ROLE_LISTS.map((list): [RoleList, ContentRow[]] => [
      list,
      applyItemEdits(this.baseList(shipped.id, list), this.rowEdits(this.boot, roleTarget(shipped.id, list))),
    ]);
    // Edits can make a list that the role refuses. The role then runs on the applied content
    // alone, which already passed the same `applyRoleContent` when its payload was checked.
    try {
      // The lists come last in the spread, so the edited rows replace those of the content.
      return applyRoleContent(shipped, { ...content, ...Object.fromEntries(lists) });
    } catch (error) {
      this.server.report(`the edited lists of ${shipped.id} take no effect`, error);
      return applyRoleContent(shipped, content);
    }
  }

  /**
   * The cast holds because `payloadOf` derives the payload's kind from the id prefix, which is
   * built from `kind` here. Unreadable files give `undefined`, just as an item that was never
   * applied does.
   */
  private applied<Kind extends Payload["kind"]>(workspace_id: string, kind: Kind, name: string) {
    const id = `${kind}:${name}`;
    const current = this.store.readItem(workspace_id, id)?.current;
    return (
      current && (payloadOf(this.store, { id, files: current.files }) as Extract<Payload, { kind: Kind }> | undefined)
    );
  }
}

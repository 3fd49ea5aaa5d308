/*
 * Decides which official items concern a position, both those waiting to be applied and those in
 * use. `pendingFor` passes the published items through three tests: whether the brand can apply
 * the kind, whether the item is meant for the position, and whether it would bring anything new.
 * `appliedFor` starts from the store instead and shares only the audience test. Policies,
 * audiences and rolled back versions come from the brand's record.
 */
import type { UpdatePolicy } from "@plenvaro/api/routes/content/port";
import { builtinContentTableRows } from "@plenvaro/contracts/content";
import { recordOf } from "@plenvaro/contracts/lenient";
import { BUNDLED_ROLES, OWNER_POSITION_ID } from "@plenvaro/roles";
import { applyPositionContent, applyRoleContent, roleContentOf } from "@plenvaro/roles/documents";
import type { AppliedVersion, ContentItem, ContentStore } from "@plenvaro/skills/content";
import type { Brand } from "../../assembly/brand.ts";
import { cloudLinkOf } from "../../assembly/cloud-link.ts";
import type { Position } from "../../organizations/chart/position.ts";
import { organizations } from "../../organizations/feature.ts";
import { appliedItems, nameOfItem, publishedItems, versionKey } from "../packs.ts";
import { isAbove } from "../skill-bases.ts";
import { readRecord } from "./brand-record.ts";
import type { OfficialContext } from "./context.ts";
import { payloadOf, shippedPosition } from "./payloads.ts";
import { sameJson } from "./rows.ts";

export const DEFAULT_POSITION_UPDATE_POLICY: UpdatePolicy = "ask";

/** What tells an item's kind, name and audience: of a published version, or of one that was applied earlier. */
export type KnownItem = Pick<
  ContentItem,
  "id" | "kind" | "name" | "version" | "title" | "sha256" | "files" | "positions"
>;

export function policyOf(brand: Brand, position: Position): UpdatePolicy {
  return readRecord(brand).policies[position.id] ?? DEFAULT_POSITION_UPDATE_POLICY;
}

/** Those that somebody holds. */
export function enabledPositions({ id, server }: Brand): Position[] {
  const chart = server.shared(organizations).chartOf(id);
  return chart.positions().filter((position) => chart.holdersOf(position).length > 0);
}

/** A fork gets the updates of the packaged position whose place it has taken. */
export function publishedIdOf({ id, from_template = id }: Position): string {
  return from_template;
}

/**
 * With the policy `off` or no cloud link nothing is pending, even if published items are still in
 * the store. `isNew` runs last because it may have to read and check the item's files.
 */
export function pendingFor(official: OfficialContext, brand: Brand, position: Position): ContentItem[] {
  if (policyOf(brand, position) === "off" || !cloudLinkOf(brand)) return [];
  return publishedItems(official.store).filter(
    (item) => isApplicable(brand, item) && isMeantFor(brand, position, item) && isNew(official, brand, item),
  );
}

/** The versions in use of the position's items, also of those that the manifest has since replaced or dropped. */
export function appliedFor(store: ContentStore, brand: Brand, position: Position): (KnownItem & AppliedVersion)[] {
  const { audiences } = readRecord(brand);
  // Needed for the audience alone; the version, title and files come from the applied version.
  const published = new Map(publishedItems(store).map((item) => [item.id, item]));
  return appliedItems(store, brand.id)
    .map(([id, current]) => {
      const kind = id.slice(0, id.indexOf(":")) as ContentItem["kind"];
      // The audience of the published item goes first. The recorded one stands in when the item is
      // no longer published or names no positions.
      return { ...current, id, kind, name: nameOfItem(id), positions: published.get(id)?.positions ?? audiences[id] };
    })
    .filter((item) => isMeantFor(brand, position, item));
}

/**
 * Roles and packaged positions are shared by all brands, so only the startup brand may change
 * them.
 */
function isApplicable({ id, server }: Brand, { kind }: ContentItem): boolean {
  return id === server.startup.workspace_id || (kind !== "role_content" && kind !== "position_content");
}

/** An item that names no position is for those that use it. What all use is the owner's to decide. */
function isMeantFor({ server }: Brand, position: Position, { kind, name, positions = [] }: KnownItem): boolean {
  // Audiences name packaged positions, so a fork is compared by the id of its template.
  const id = publishedIdOf(position);
  // A list of positions decides alone: a role's content that names another position is not shown
  // here, even if this position has the role.
  if (positions.length > 0) return positions.includes(id);
  if (kind === "position_content") return name === id;
  if (kind === "role_content") return position.roles.some(({ role }) => role === name);
  if (kind !== "skill") return id === OWNER_POSITION_ID;
  // Goes by the roles as registered now, so applied role content that adds a skill also widens who
  // gets that skill's updates.
  return position.roles.some(({ role }) => server.roles.roles.get(role)?.skills.some((skill) => skill.name === name));
}

function isNew({ store, bases }: OfficialContext, brand: Brand, item: ContentItem): boolean {
  const { current, skipped_version } = store.readItem(brand.id, item.id) ?? {};
  // A skip holds for one version only: after skipping 1.2.0, a later 1.3.0 is offered again. Equal
  // hashes mean that the same content is already in use.
  if (item.version === skipped_version || item.sha256 === current?.sha256) return false;
  // A version that was rolled back is not offered again, though it is above the one now in use.
  if (readRecord(brand).rolled_back.includes(versionKey(item))) return false;
  if (!isAbove(item.version, current?.version)) return false;
  if (item.kind === "skill") {
    // The feed may have brought a higher version, under which this one would take no effect.
    return bases.isNewer(brand.id, item) && bases.markdownOf("official", item.name, item) !== undefined;
  }

  const payload = payloadOf(store, item);
  // Unreadable content is not offered. Once a version is in use, or for knowledge, which has no
  // built-in counterpart here, being readable is enough. What follows is for a first application
  // only.
  if (!payload || current || payload.kind === "knowledge") return payload !== undefined;
  // Rows equal to the built-in ones would change nothing, so they are not offered.
  if (payload.kind === "rules") return !sameJson(payload.rows, builtinContentTableRows(item.name) ?? []);
  return changesShipped(item, payload.content);
}

function changesShipped({ kind, name }: ContentItem, content: object): boolean {
  const role = kind === "role_content" ? BUNDLED_ROLES.get(name) : undefined;
  // Both sides go through `roleContentOf`, so that only what content can set is compared, in the
  // same form.
  if (role) return !sameJson(roleContentOf(applyRoleContent(role, content)), roleContentOf(role));
  const position = shippedPosition(name);
  const next = recordOf(position && applyPositionContent(position, content));
  // Only the fields that the content names are compared. Content that repeats the shipped values
  // yields no difference, and empty content yields none either.
  return Object.keys(content).some((field) => !sameJson(next[field], recordOf(position)[field]));
}

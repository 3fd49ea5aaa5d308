import { createRequire } from "node:module";
import { basename, dirname } from "node:path";
import { baseRoleId } from "@plenvaro/contracts/team";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import {
  BUNDLED_POSITIONS_DIRECTORY,
  BUNDLED_ROLES_DIRECTORY,
  cachedBundled,
  documentsIn,
  readYaml,
  roleFilesIn,
} from "./bundled-files.ts";
import { capabilitiesOf } from "./capabilities.ts";
import type * as PositionDocuments from "./position.ts";
import type { PositionTemplate } from "./position.ts";
import type { RoleDefinition } from "./role-definition.ts";
import type * as RoleDocuments from "./role-from-document.ts";
import { resolveRoleId } from "./role-ids.ts";

// The checks of documents load with the first one: most starts read none.
const require = createRequire(import.meta.url);

/** Roles that are read one at a time, when somebody asks for them. */
export interface RoleSource {
  ids(): string[];
  /** Frozen. */
  get(id: string): RoleDefinition | undefined;
}

/** Templates that others have replaced. They stay packaged for the brands that have them, and are no role's home. */
export const SUPERSEDED_POSITION_IDS: readonly string[] = [];

let filesById: Map<string, string> | undefined;
const readRoles = new Map<string, RoleDefinition>();

/** The packaged roles, without the cost of reading them all. The role "dtc.support" is the file "dtc/support.yml". */
export const BUNDLED_ROLES: RoleSource = {
  ids: () => [...roleFiles().keys()],
  get(id) {
    const file = roleFiles().get(id);
    if (file !== undefined && !readRoles.has(id)) readRoles.set(id, deepFreeze(loadRole(file)));
    return readRoles.get(id);
  },
};

function roleFiles(): Map<string, string> {
  const idOf = (file: string) => `${basename(dirname(file))}.${basename(file, ".yml")}`;
  return (filesById ??= new Map(roleFilesIn(BUNDLED_ROLES_DIRECTORY).map((file) => [idOf(file), file])));
}

/** The packaged roles, by domain and file name. One bad file fails them all. */
export function loadBundledRoles(directory = BUNDLED_ROLES_DIRECTORY): RoleDefinition[] {
  return roleFilesIn(directory).map(loadRole);
}

function loadRole(file: string): RoleDefinition {
  return cachedBundled<RoleDefinition>(file, () => {
    const { roleFromDocument } = require("./role-from-document.ts") as typeof RoleDocuments;
    return { ...roleFromDocument(readYaml(file), file), source: "bundled" };
  });
}

/** The packaged position templates, by file name. */
export function loadBundledPositions(directory = BUNDLED_POSITIONS_DIRECTORY): PositionTemplate[] {
  return documentsIn(directory).map(loadPosition);
}

/** One packaged template, without the cost of reading them all. Its file is named after it. */
export function bundledPosition(id: string): PositionTemplate | undefined {
  const file = documentsIn(BUNDLED_POSITIONS_DIRECTORY).find((path) => basename(path, ".yml") === id);
  return file === undefined ? undefined : loadPosition(file);
}

function loadPosition(file: string): PositionTemplate {
  return cachedBundled(file, () => {
    const { positionFromDocument } = require("./position.ts") as typeof PositionDocuments;
    return positionFromDocument(readYaml(file), file);
  });
}

/** The template that is a role's home: the only one that has it, or else the only one that has it as a default. */
export function bundledPositionOfRole(
  role_id: string,
  templates: readonly PositionTemplate[] = loadBundledPositions(),
): PositionTemplate | undefined {
  const current = resolveRoleId(role_id);
  const dutyIn = ({ roles }: PositionTemplate) => roles.find(({ role }) => role === current);
  const candidates = templates.filter((template) => !SUPERSEDED_POSITION_IDS.includes(template.id) && dutyIn(template));
  const homes = candidates.length === 1 ? candidates : candidates.filter((template) => dutyIn(template)?.default);
  return homes.length === 1 ? homes[0] : undefined;
}

/** Whether a packaged role has a capability, declared or derived. A company's copy has those of its original. */
export function dutyHas(role_id: string, capability: string): boolean {
  const role = BUNDLED_ROLES.get(resolveRoleId(baseRoleId(role_id)));
  return role !== undefined && capabilitiesOf(role).includes(capability);
}

/** The ids of the packaged roles with a capability. It reads them all, so don't call it while a module loads. */
export function dutiesWith(capability: string): string[] {
  return BUNDLED_ROLES.ids().filter((id) => dutyHas(id, capability));
}

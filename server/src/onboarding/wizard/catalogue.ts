import { isWorkspaceBaseRole, loadBundledPositions } from "@plenvaro/roles";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";

export interface WizardPosition {
  id: string;
  /** What the company calls it now. */
  name: string;
  /** The packaged name, when the company has given it another. */
  factory_name?: string;
  icon?: string;
  roles: { id: string; name: string; default: boolean; what_it_does: string; planned?: true }[];
}

export interface CatalogPosition {
  id: string;
  name: string;
  roles: { id: string; default?: boolean }[];
}

/** A role as it is put to whatever suggests. Its category is its home position. */
export interface CatalogRole {
  id: string;
  name: string;
  name_en?: string;
  category_id: string;
  category: string;
  what_it_does: string;
  default?: boolean;
}

/** A role without a `home` is listed under the first position that has it. */
export type DescribeRole = (
  role_id: string,
) => (Pick<CatalogRole, "name" | "name_en" | "what_it_does"> & { home?: string }) | undefined;

/** What every member holds anyway is nothing to tick, so the base roles are left out. */
export function wizardPositions(chart: OrgChart): WizardPosition[] {
  const templates = loadBundledPositions();
  return chart.positions().map(({ id, name, roles, from_template = id }) => {
    const template = templates.find((candidate) => candidate.id === from_template);
    return {
      id,
      name: name.zh,
      ...(template && template.name.zh !== name.zh && { factory_name: template.name.zh }),
      ...(template?.icon && { icon: template.icon }),
      roles: roles.flatMap((duty) => {
        const role = chart.roleOf(duty.role);
        if (!role || isWorkspaceBaseRole(role.id)) return [];
        const listed = { id: role.id, name: role.name.zh, default: duty.default === true };
        return { ...listed, what_it_does: role.description, ...(role.status === "planned" && { planned: true }) };
      }),
    };
  });
}

export function catalogOf(chart: OrgChart): CatalogPosition[] {
  return chart.positions().map(({ id, name, roles }) => ({
    id,
    name: name.zh,
    roles: roles.map(({ role, ...tick }) => ({ id: role, ...tick })),
  }));
}

/** Every role once, under its home position. */
export function catalogRoles(catalog: readonly CatalogPosition[], describe: DescribeRole): CatalogRole[] {
  const listed = new Map<string, CatalogRole>();
  for (const position of catalog) {
    for (const duty of position.roles) {
      const description = listed.has(duty.id) ? undefined : describe(duty.id);
      if (!description) continue;
      const { home = position.id, ...role } = description;
      if (home === position.id) listed.set(duty.id, { ...duty, ...role, category_id: home, category: position.name });
    }
  }
  return [...listed.values()];
}

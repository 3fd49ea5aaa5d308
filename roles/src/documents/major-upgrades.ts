export interface RoleMajorUpgrade {
  role_id: string;
  from_major: number;
  to_major: number;
  /** "split" where other roles take over parts of it. */
  kind: "split" | "changed";
  heirs?: readonly string[];
}

/** Every packaged role is still at its first major. */
export const ROLE_MAJOR_UPGRADES: readonly RoleMajorUpgrade[] = [];

export function majorOf(version: string): number {
  return Number.parseInt(version, 10);
}

/** The steps that lead from one major of a role exactly to a later one. */
export function majorUpgradePath(
  role_id: string,
  from: number,
  to: number,
  table = ROLE_MAJOR_UPGRADES,
): RoleMajorUpgrade[] | undefined {
  if (!Number.isInteger(from) || !Number.isInteger(to) || to <= from) return undefined;
  const path: RoleMajorUpgrade[] = [];
  for (let major = from; major < to;) {
    const step = table.find((row) => row.role_id === role_id && row.from_major === major);
    if (!step || step.to_major <= major || step.to_major > to) return undefined;
    path.push(step);
    major = step.to_major;
  }
  return path;
}

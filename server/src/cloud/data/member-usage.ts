/*
 * Turns the cloud's report into what one person may see, either their own row or the rows of all,
 * with names and zero rows filled in.
 */
import type { MemberUsage, MemberUsageRow } from "@plenvaro/api/routes/cloud/credits";

export interface MemberUsageInput {
  /** "self": only the caller's own row. */
  scope: "self" | "all";
  self: string;
  names: ReadonlyMap<string, string>;
  /** Who is listed also without any usage. */
  active: readonly string[];
}

const emptyMemberUsageBlocks = () => ({ credits: 0, quantity: 0, calls: 0, blocks: {} });

/** The month's usage as one person may see it. */
export function fillMemberUsage(report: MemberUsage, { scope, self, names, active }: MemberUsageInput): MemberUsage {
  const zeroRow = (key: string): MemberUsageRow => ({ key, ...emptyMemberUsageBlocks() });
  const named = (row: MemberUsageRow): MemberUsageRow => {
    // A name in the report wins over the local one, and a key without either keeps its row
    // unnamed.
    const name = row.name ?? names.get(row.key);
    return name === undefined ? row : { ...row, name };
  };
  if (scope === "self") {
    const row = named(report.rows.find(({ key }) => key === self) ?? zeroRow(self));
    // The total is the row's own and the unattributed part is zeroed, so neither reveals what
    // others have spent.
    return { rows: [row], unattributed: emptyMemberUsageBlocks(), total_credits: row.credits };
  }
  const listed = new Set(report.rows.map(({ key }) => key));
  // With a row for a and active [a, b], b follows with zeros. Reported rows stay even if their
  // person is no longer active.
  const idle = active.filter((key) => !listed.has(key)).map(zeroRow);
  return { ...report, rows: [...report.rows, ...idle].map(named) };
}

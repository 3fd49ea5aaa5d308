import type { SqlDialect } from "@plenvaro/core";
import { jsonEntries, jsonExtract } from "@plenvaro/core/sql";
import { holdsBrand, type Actor, type Grant } from "./access.ts";
import { sensAtMost, SENSITIVITIES } from "./sensitivity.ts";

export interface Condition {
  text: string;
  parameters: string[];
}

/** The records that the grants reach, as a condition on the columns of a collection. It says what `fieldCeiling` does. */
export function accessCondition(dialect: SqlDialect, actor: Actor, grants: readonly Grant[]): Condition {
  const conditions = grants.map((grant) => conditionOf(dialect, actor, grant));
  const anyGrant = conditions.map(({ text }) => text).join(" OR ") || "FALSE";
  return {
    text: `workspace_id = ? AND (${anyGrant})`,
    parameters: [actor.workspace_id, ...conditions.flatMap(({ parameters }) => parameters)],
  };
}

function conditionOf(dialect: SqlDialect, actor: Actor, { range, max_sensitivity }: Grant): Condition {
  const levels = SENSITIVITIES.filter((level) => sensAtMost(level, max_sensitivity));
  const inReach = `sensitivity IN (${levels.map((level) => `'${level}'`).join(", ")})`;
  if (range === "workspace" || (range === "assigned" && holdsBrand(actor.ranges))) {
    return { text: inReach, parameters: [] };
  }
  if (range === "own") {
    const owned = `EXISTS (SELECT 1 FROM ${jsonEntries(dialect, "owners")} WHERE entry.value = ?)`;
    return { text: `(${inReach} AND ${owned})`, parameters: [actor.person_id] };
  }
  const [kind, id] = ["kind", "id"].map((member) => jsonExtract(dialect, "entry.value", member));
  const anyRange = actor.ranges.map(() => `(${kind} = ? AND ${id} = ?)`).join(" OR ");
  const assigned = `EXISTS (SELECT 1 FROM ${jsonEntries(dialect, "scope")} WHERE ${anyRange})`;
  return { text: `(${inReach} AND ${assigned})`, parameters: actor.ranges.flatMap((entry) => [entry.kind, entry.id]) };
}

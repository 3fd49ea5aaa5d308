import type { SqlParameter } from "@plenvaro/core";
import { type Actor, type Grant, grantsFor, holdsBrand, rangeKey, READ_OPS } from "@plenvaro/data/access";
import { sensitivityRank } from "@plenvaro/data/sensitivity";

/** Whoever is shown cards, with the grants and ranges of the assignment that they act for. */
export interface KnowledgeActor extends Actor {
  readonly role_id: string;
}

/** A condition on the columns of `fact_cards`. */
export interface Where {
  sql: string;
  parameters: SqlParameter[];
}

export function where(sql: string, ...parameters: SqlParameter[]): Where {
  return { sql, parameters };
}

/** Nothing for a value that isn't given, and for an empty list. */
export function whereOneOf(column: string, wanted: string | readonly string[] | undefined): Where | undefined {
  const values = [wanted ?? []].flat();
  return values.length === 0 ? undefined : where(`${column} IN (${values.map(() => "?").join(", ")})`, ...values);
}

export function allOf(...conditions: (Where | undefined)[]): Where {
  return joined("AND", conditions);
}

/** The cards that the actor may read, by the rule that holds for every record of the brand. */
export function visibilityWhere(actor: KnowledgeActor): Where {
  const domains = new Set(actor.grants.map(({ domain }) => domain));
  const reading = [...domains].flatMap((domain) => grantsFor(actor, domain, READ_OPS));
  const reached = reading.map((grant) =>
    allOf(
      where("domain = ? AND sensitivity_rank <= ?", grant.domain, sensitivityRank(grant.max_sensitivity)),
      rangeWhere(grant, actor),
    ),
  );
  return allOf(
    where("workspace_id = ?", actor.workspace_id),
    reached.length === 0 ? where("FALSE") : joined("OR", reached),
  );
}

function rangeWhere({ range }: Grant, { person_id, ranges }: KnowledgeActor): Where | undefined {
  if (range === "own") return where("owner = ?", person_id);
  if (range === "workspace" || holdsBrand(ranges)) return undefined;
  return where(
    `EXISTS (SELECT 1 FROM fact_card_scopes AS scopes
      WHERE scopes.card_id = fact_cards.id AND scopes.ref IN (SELECT value FROM json_each(?)))`,
    JSON.stringify(ranges.map(rangeKey)),
  );
}

function joined(operator: "AND" | "OR", conditions: (Where | undefined)[]): Where {
  const given = conditions.filter((condition) => condition !== undefined);
  return {
    sql: given.map(({ sql }) => `(${sql})`).join(` ${operator} `) || "TRUE",
    parameters: given.flatMap(({ parameters }) => parameters),
  };
}

import type { ChangeRecord } from "@plenvaro/contracts";
import type { RoleDefinition } from "@plenvaro/roles";

export type ScopedChange = Pick<ChangeRecord, "kind" | "field" | "before" | "after">;

/** One class of a position's changes that its holder can hand to the agent entirely. */
export interface AutopilotScope {
  /** Such as "kol.advance_stage". */
  id: string;
  title: string;
  /** What the agent may then do alone, as a clause. */
  grants: string;
  /** Which cards count as this class. */
  kinds_label: string;
  /** What stays as it is with autopilot on. */
  keeps: string;
  change_kind: string;
  /** For a scope that takes in only some changes of its kind. */
  covers?(change: ScopedChange): boolean;
}

export function isInScope(scope: AutopilotScope, change: ScopedChange): boolean {
  return change.kind === scope.change_kind && (scope.covers?.(change) ?? true);
}

/** A role offers a scope when it stages that kind of change at low risk, and no hard ceiling keeps the action below "L3". */
export function offersScope({ actions, automation }: RoleDefinition, scope: AutopilotScope): boolean {
  const staging = actions.filter(({ change_kind }) => change_kind === scope.change_kind);
  const isCapped = (id: string): boolean => automation[id]?.hard_ceiling === true && automation[id].ceiling !== "L3";
  return staging.length > 0 && staging.every(({ id, risk_class }) => risk_class === "low" && !isCapped(id));
}

export function autopilotCardText(scope: AutopilotScope, why: string) {
  return {
    title: `「${scope.title}」这一类，要交给 AI 全自动吗？`,
    summary: `开了以后，${scope.grants}；随时能关。`,
    detail_lines: [`为什么问你：${why}`, `算在这一类里的卡：${scope.kinds_label}`, `开了也不变的：${scope.keeps}`],
  };
}

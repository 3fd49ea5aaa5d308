import { ApiError, type TailoredOntology } from "@plenvaro/api";
import { ontology, type OntologyObject } from "@plenvaro/core/ontology";
import type { Brand } from "../assembly/brand.ts";

/** The registry of objects, cut down to what one assignment may read, with the actions that it can propose. */
export function dataMapOf({ id: workspace_id, server }: Brand, assignment_id: string): TailoredOntology {
  const { roles } = server;
  if (roles.assignments.get(assignment_id)?.workspace_id !== workspace_id) {
    throw new ApiError("not_found", `分配不存在：${assignment_id}`);
  }
  const { role_id, scopes, ranges, actions, automation } = roles.effectiveConfig(assignment_id);
  const registry = ontology();
  // Asked of the policy, which also knows that a scope over assigned ranges reads nothing without one.
  const may = (op: string, { id, domain = id }: OntologyObject): boolean =>
    scopes.some(
      (scope) =>
        scope.domain === domain &&
        roles.can(assignment_id, domain, op, { range: scope.range, sensitivity: "internal" }),
    );
  const toolsOn = (object: OntologyObject): string[] =>
    registry.actions
      .filter((action) => action.object === object.id && (action.access !== "write" || may("write", object)))
      .map(({ tool }) => tool);
  return {
    assignment_id,
    role_id,
    scopes,
    ranges,
    objects: registry.objects
      .filter((object) => may("read", object))
      .map((object) => ({ ...object, tools: toolsOn(object) })),
    actions: actions.map(({ id, description, risk_class }) => ({
      id,
      description,
      risk_class,
      level: automation[id]?.level,
    })),
  };
}

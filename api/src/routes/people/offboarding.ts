/*
 * Turns one request into the whole departure of a member, and lets colleagues read the skill
 * changes that leavers left behind. The two route lists are built separately but take the same
 * port type, so one implementation can serve both. The body schema fills in its defaults before
 * the port runs, and the types of the request and the report are derived from it.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";

export interface OffboardingPort {
  /** For an owner of the brand or an administrator of its company. Asking again completes one that broke off. */
  offboard(actor: Actor, person_id: string, input: OffboardRequest): Promise<OffboardReport & { summary: string }>;
  /**
   * Without `owner` the list is not narrowed to one person.
   */
  archivedSkills(owner?: string): Promise<ArchivedSkillRow[]>;
}

/**
 * The two choices are picked from the request type, so a new option in the body schema reaches the
 * report without a second edit.
 */
export interface OffboardReport extends Pick<OffboardRequest, "personal_layer" | "memory"> {
  person_name: string;
  handover_to_name: string;
  steps: OffboardStep[];
}

export interface OffboardStep {
  step: "revoke" | "handover" | "skills" | "memory";
  counts: Record<string, number>;
}

/** A leaver's own changes to a skill, kept to be read. */
export interface ArchivedSkillRow {
  skill: string;
  owner: string;
  owner_name: string;
  sections: number;
  base_version: string;
  archived_at: string;
  reason?: string;
}

/**
 * An empty object parses to "archive" and "migrate_work", so erasing has to be asked for by name.
 */
const offboardBody = z.object({
  /** The successor. Without one, the brand's initiator takes over. */
  handover_to: idText.optional(),
  personal_layer: z.enum(["archive", "erase"]).default("archive"),
  memory: z.enum(["migrate_work", "erase"]).default("migrate_work"),
});

/**
 * This is the type after parsing: the two fields with defaults are always present, and only
 * handover_to can be missing.
 */
export type OffboardRequest = z.infer<typeof offboardBody>;

export function offboardingRoutes(portOf: (actor: Actor) => Promise<OffboardingPort>): Route[] {
  // The actor is the one who asks, and person_id in the path is the one who leaves.
  return [
    orgRouteKinds(portOf).forPeople(
      {
        method: "post",
        path: "/v1/org/members/:person_id/offboard",
        operationId: "offboardMember",
        summary: "给一位成员办离职：撤权限，把在办的事交给接手人",
        body: offboardBody,
        returns: "{ person_name, handover_to_name, personal_layer, memory, steps: [{ step, counts }], summary }",
        humanOnly: "离职要管理员本人来办",
      },
      async ({ port, actor, path, context }) =>
        port.offboard(actor, path("person_id"), await body(context, offboardBody)),
    ),
  ];
}

export function archivedSkillRoutes(portOf: (actor: Actor) => Promise<OffboardingPort>): Route[] {
  return [
    orgRouteKinds(portOf).forMembers(
      {
        method: "get",
        path: "/v1/org/archived-skills",
        operationId: "listArchivedSkills",
        summary: "离职同事归档下来的技能个人层",
        query: { owner: "只看这个人的" },
        returns: "[{ skill, owner, owner_name, sections, base_version, archived_at, reason? }]",
      },
      ({ port, context }) => port.archivedSkills(queryText(context, "owner")),
    ),
  ];
}

import {
  ApiError,
  holdsOwnerRole,
  type OffboardingPort,
  type OffboardReport,
  type OffboardRequest,
  type OffboardStep,
} from "@plenvaro/api";
import { modeOfBrand } from "../../modes.ts";
import type { Acting } from "../../org-context.ts";
import { canAdministerOrganization, organizationOfBrand } from "../../standing.ts";
import { assertMayGo, endMembership, settleCards } from "../departure.ts";
import { handOverMatters, handOverTodos, withdrawHandoffs } from "../leaver-work.ts";
import type { PeopleContext } from "../people-context.ts";
import type { Succession } from "../people-slots.ts";
import type { MemoryHandover } from "./memory-handover.ts";
import { offboardSummary } from "./offboard-summary.ts";

export function createOffboard(context: PeopleContext, memory: MemoryHandover): OffboardingPort {
  const { brand, org, slots } = context;
  const { identity } = brand.server;

  function assertMayOffboard({ person_id }: Acting): void {
    const company = organizationOfBrand(identity, brand.id);
    if (company && canAdministerOrganization(company, person_id)) return;
    if (holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id })) return;
    throw new ApiError("forbidden", "只有品牌的所有者或公司的管理员能办离职");
  }

  function successionOf(person_id: string, handover_to = identity.requireWorkspace(brand.id).owner_id): Succession {
    if (handover_to === person_id || !identity.activeMembership(brand.id, handover_to)) {
      throw new ApiError("invalid_input", "接手的得是工作区里还在的人");
    }
    return { workspace_id: brand.id, person_id, handover_to };
  }

  /** Nothing waits before the membership has ended: the leaver can add no work behind the handover. */
  async function revokeAndHandOver(by: Acting, succession: Succession): Promise<OffboardStep[]> {
    const { person_id, handover_to } = succession;
    const cards = withdrawHandoffs(context, person_id);
    const matters = handOverMatters(context, by, person_id, handover_to);
    const todos = handOverTodos(context, by, person_id, handover_to);
    const assignments = endMembership(context, by, person_id, { mode: modeOfBrand(identity, brand.id), handover_to });
    await settleCards(context, by, person_id, cards);
    const scheduled_tasks = (await slots.handOverScheduledTasks?.(succession)) ?? 0;
    return [
      { step: "revoke", counts: { assignments } },
      { step: "handover", counts: { matters, todos, scheduled_tasks } },
    ];
  }

  async function settleSkills(succession: Succession, choice: OffboardRequest["personal_layer"]) {
    if (!slots.skills) return undefined;
    if (choice === "archive") return { archived: await slots.skills.archive(succession), erased: 0 };
    return { archived: 0, erased: await slots.skills.erase(succession) };
  }

  return {
    async offboard(actor, person_id, request) {
      assertMayOffboard(actor);
      assertMayGo(context, person_id);
      const succession = successionOf(person_id, request.handover_to);
      const steps = await revokeAndHandOver(actor, succession);
      const skills = await settleSkills(succession, request.personal_layer);
      if (skills) steps.push({ step: "skills", counts: skills });
      // Whoever sees themselves off can't be asked afterwards.
      const approver = actor.person_id === person_id ? { person_id: succession.handover_to } : actor;
      const memories = await memory.begin(approver, succession, request.memory);
      if (memories) steps.push({ step: "memory", counts: memories });
      const report: OffboardReport = {
        person_name: org.personName(person_id),
        handover_to_name: org.personName(succession.handover_to),
        personal_layer: request.personal_layer,
        memory: request.memory,
        steps,
      };
      return { ...report, summary: offboardSummary(report) };
    },

    async archivedSkills(owner) {
      const overlays = (await slots.skills?.listArchived(brand.id, owner)) ?? [];
      return overlays.map(({ ops, ...overlay }) => ({
        ...overlay,
        owner_name: org.personName(overlay.owner),
        sections: ops.length,
      }));
    },
  };
}

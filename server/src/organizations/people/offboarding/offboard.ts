import {
  ApiError,
  holdsOwnerRole,
  type OffboardingPort,
  type OffboardReport,
  type OffboardRequest,
  type OffboardStep,
} from "@plenvaro/api";
import { modeOfBrand } from "../../directory/modes.ts";
import type { Acting } from "../../org-context.ts";
import { canAdministerOrganization, organizationOfBrand } from "../../directory/standing.ts";
import { assertMayGo, endMembership, settleCards } from "../departure.ts";
import { handOverMatters, handOverTodos, withdrawHandoffs } from "../leaver-work.ts";
import type { PeopleContext } from "../people-context.ts";
import type { Succession } from "../people-slots.ts";
import type { MemoryHandover } from "./memory-handover.ts";
import { unfinishedOffboardingsOf, type Progress } from "./offboard-progress.ts";
import { offboardSummary } from "./offboard-summary.ts";

export function createOffboard(context: PeopleContext, memory: MemoryHandover): OffboardingPort {
  const { brand, org, slots } = context;
  const { identity } = brand.server;
  const unfinished = unfinishedOffboardingsOf(context.store);
  // Held in memory, so it stops two runs at once within this object. What has to outlast a restart
  // is in `unfinished`.
  const underWay = new Set<string>();

  function assertMayOffboard({ person_id }: Acting): void {
    const company = organizationOfBrand(identity, brand.id);
    if (company && canAdministerOrganization(company, person_id)) return;
    if (holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id })) return;
    throw new ApiError("forbidden", "只有品牌的所有者或公司的管理员能办离职");
  }

  // Without a named successor the workspace's owner takes over. To offboard that owner,
  // `handover_to` must therefore be given, or the check below refuses.
  function successionOf(person_id: string, handover_to = identity.requireWorkspace(brand.id).owner_id): Succession {
    if (handover_to === person_id || !identity.activeMembership(brand.id, handover_to)) {
      throw new ApiError("invalid_input", "接手的得是工作区里还在的人");
    }
    return { workspace_id: brand.id, person_id, handover_to };
  }

  /** Nothing waits before the membership has ended: the leaver can add no work behind the handover. */
  async function begin(by: Acting, person_id: string, request: OffboardRequest): Promise<Progress> {
    // This check and the one on the successor come before the first change, so a refusal leaves
    // nothing half moved.
    assertMayGo(context, person_id);
    const succession = successionOf(person_id, request.handover_to);
    const { handover_to } = succession;
    const cards = withdrawHandoffs(context, person_id);
    const matters = handOverMatters(context, by, person_id, handover_to);
    const todos = handOverTodos(context, by, person_id, handover_to);
    const { personal_layer, memory: memoryChoice } = request;
    // Counted before the membership ends, because the report needs the number of assignments that
    // the person still held.
    const assignments = org.activeAssignments(person_id).length;
    const progress = { succession, personal_layer, memory: memoryChoice, assignments, work: { matters, todos } };
    // Stored before the membership ends. After a crash between the two, the person is still a
    // member, so `resume` ignores the row, and `begin` runs again and replaces it.
    unfinished.put(progress);
    endMembership(context, by, person_id, { mode: modeOfBrand(identity, brand.id), handover_to });
    await settleCards(context, by, person_id, cards);
    return progress;
  }

  /** It goes on as it was first asked for, with another successor only where the first has gone too. */
  function resume(person_id: string, request: OffboardRequest): Progress | undefined {
    const progress = unfinished.get(person_id);
    // A row alone isn't enough: somebody who is an active member, for instance after coming back,
    // starts afresh with the new request.
    if (!progress || identity.activeMembership(brand.id, person_id)) return undefined;
    if (identity.activeMembership(brand.id, progress.succession.handover_to)) return progress;
    // The new request counts only for the successor here; its choices on skills and memory are
    // ignored in favour of the first ones.
    return { ...progress, succession: successionOf(person_id, request.handover_to) };
  }

  /** The steps of other features, any of which may fail. One that is done is noted, and not asked for again. */
  async function complete(by: Acting, progress: Progress): Promise<OffboardStep[]> {
    const { succession, assignments, work } = progress;
    // `??` lets a noted 0 stand, so a step that moved nothing isn't asked for again. Without the
    // slot the count is 0 too.
    const scheduled_tasks = progress.scheduled_tasks ?? (await slots.handOverScheduledTasks?.(succession)) ?? 0;
    unfinished.put({ ...progress, scheduled_tasks });
    const skills = progress.skills ?? (await settleSkills(succession, progress.personal_layer));
    // Without a skills slot there is no count to note, so a later resume goes through
    // `settleSkills` again.
    unfinished.put({ ...progress, scheduled_tasks, ...(skills && { skills }) });
    // Whoever sees themselves off can't be asked afterwards.
    const approver = by.person_id === succession.person_id ? { person_id: succession.handover_to } : by;
    // This step isn't noted. If it fails, the row is still there, and the next call repeats it
    // with the earlier counts kept.
    const memories = await memory.begin(approver, succession, progress.memory);
    unfinished.finish(succession.person_id);
    return [
      { step: "revoke", counts: { assignments } },
      { step: "handover", counts: { ...work, scheduled_tasks } },
      ...(skills ? [{ step: "skills" as const, counts: skills }] : []),
      ...(memories ? [{ step: "memory" as const, counts: memories }] : []),
    ];
  }

  // Lessons are settled first and their number is dropped. Anything but `archive` erases.
  // Undefined keeps the skills step out of the report, even if lessons were settled.
  async function settleSkills(succession: Succession, choice: OffboardRequest["personal_layer"]) {
    await slots.settleLessons?.(succession, choice === "archive" ? "archive" : "erase");
    if (!slots.skills) return undefined;
    if (choice === "archive") return { archived: await slots.skills.archive(succession), erased: 0 };
    return { archived: 0, erased: await slots.skills.erase(succession) };
  }

  return {
    async offboard(actor, person_id, request) {
      assertMayOffboard(actor);
      // No await stands between this check and the `add`, so two simultaneous calls can't both
      // pass.
      if (underWay.has(person_id)) throw new ApiError("conflict", "他的离职正在办");
      underWay.add(person_id);
      try {
        const progress = resume(person_id, request) ?? (await begin(actor, person_id, request));
        const report: OffboardReport = {
          person_name: org.personName(person_id),
          handover_to_name: org.personName(progress.succession.handover_to),
          personal_layer: progress.personal_layer,
          memory: progress.memory,
          steps: await complete(actor, progress),
        };
        return { ...report, summary: offboardSummary(report) };
      } finally {
        // Released after a failure as well, or the person's offboarding could not be resumed until
        // a restart.
        underWay.delete(person_id);
      }
    },

    // Gives the number of operations as `sections` in place of the operations themselves.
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

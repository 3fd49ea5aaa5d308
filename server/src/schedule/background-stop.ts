/*
 * Reads and changes the switch that stops one brand's background work, and decides who may touch
 * it. The switch is a small JSON file per brand, reached through settingOf. Both port methods
 * check the actor with requireSay before anything else, and both answer with a freshly computed
 * status. The two exported readers do no such check, so their callers have to know whom they
 * answer.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { BackgroundPort } from "@plenvaro/api/routes/schedule";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { JsonFile } from "@plenvaro/core";
import { brandBackgroundStatus, type BackgroundStatus, type Scheduler } from "@plenvaro/schedule/scheduling";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Server } from "../assembly/server.ts";
import { canAdministerOrganization, organizationOfBrand } from "../organizations/index.ts";
import { BACKGROUND_FILE } from "./feature.ts";

/** What is left of a brand that is gone stands still too. */
export function isBackgroundStopped(server: Server, workspace_id: string): boolean {
  // The order matters: for a workspace that no longer exists the first test decides, and its
  // settings file isn't opened.
  return !server.identity.getWorkspace(workspace_id) || settingOf(server, workspace_id).read().stopped;
}

/** For the list of brands, which every member sees: so without the last error, which names somebody's task. */
export function backgroundSummary(server: Server, scheduler: Scheduler, workspace_id: string): JsonObject {
  const { last_error: _lastError, ...summary } = statusOf(server, scheduler, workspace_id);
  return summary as JsonObject;
}

/** For any brand of the actor's company. */
export function createBackgroundPort(server: Server, scheduler: Scheduler): BackgroundPort {
  return {
    status(actor, workspace_id) {
      requireSay(server, actor, workspace_id);
      return statusOf(server, scheduler, workspace_id);
    },
    set(actor, workspace_id, { halted, reason }) {
      requireSay(server, actor, workspace_id);
      // The setting is written before the event is appended, so a failed write leaves no event
      // that claims a change. Setting the same value again still appends one.
      settingOf(server, workspace_id).write({ stopped: halted });
      server.brands.forWorkspace(workspace_id).events.append({
        type: halted ? "schedule.background_stopped" : "schedule.background_released",
        actor: { kind: "person", id: actor.person_id },
        payload: reason === undefined ? {} : { reason },
      });
      return statusOf(server, scheduler, workspace_id);
    },
  };
}

function statusOf(server: Server, scheduler: Scheduler, workspace_id: string): BackgroundStatus {
  // Two separate reasons for standing still: "stopped" is this brand's own switch, "halted" is a
  // halt of the whole server for either models or outbound traffic.
  return brandBackgroundStatus(scheduler.list({ workspace_id }), {
    workspace_id,
    stopped: isBackgroundStopped(server, workspace_id),
    halted: server.halt.isHalted("model") || server.halt.isHalted("outbound"),
  });
}

function requireSay(server: Server, { person_id, workspace_id: own }: Actor, target: string): void {
  const company = organizationOfBrand(server.identity, own);
  // An actor whose brand has no company reaches only that brand. Otherwise both brands must belong
  // to the same company.
  const isOfCompany = company ? organizationOfBrand(server.identity, target)?.id === company.id : target === own;
  // This comes before the role checks, so a brand outside the company is reported as not found and
  // never as forbidden.
  if (!isOfCompany) throw new ApiError("not_found", "这家公司下没有这个品牌");
  // Ownership counts in the target brand, not in the one the actor comes from. A company
  // administrator passes without it.
  if (holdsOwnerRole(server, { person_id, workspace_id: target })) return;
  if (company && canAdministerOrganization(company, person_id)) return;
  throw new ApiError("forbidden", "只有这个品牌的负责人或公司管理员能停 / 放开它的后台");
}

function settingOf(server: Server, workspace_id: string): JsonFile<{ stopped: boolean }> {
  return server.brands.forWorkspace(workspace_id).openJsonFile(BACKGROUND_FILE, { initial: { stopped: false }, parse });
}

/**
 * Strict about the type: { stopped: "true" } throws instead of counting as true. Other keys are
 * dropped, so { stopped: true, note: 1 } gives { stopped: true }.
 */
function parse(json: unknown): { stopped: boolean } {
  if (!isRecord(json) || typeof json.stopped !== "boolean") throw new Error('"stopped" has to be true or false.');
  return { stopped: json.stopped };
}

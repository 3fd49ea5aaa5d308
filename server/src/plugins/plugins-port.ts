/*
 * Answers the API's plugin calls from the service that open provides, and turns its refusals into
 * API errors. Only propose is wrapped for that, as view and saveConfig report a missing layer in
 * their results.
 */
import { ApiError } from "@plenvaro/api";
import type { OfficialPluginsPort } from "@plenvaro/api/routes/upkeep/official-plugins";
import { OfficialPluginError } from "./change-plan.ts";
import type { OfficialPlugins } from "./official-plugins.ts";

const CONFLICTS: readonly string[] = ["already_installed", "not_installed", "up_to_date"];

export function createOfficialPluginsPort(open: () => Promise<OfficialPlugins>): OfficialPluginsPort {
  return {
    view: async () => (await open()).view(),
    propose: (actor, action, name) => officialPluginCall(async () => (await open()).propose(actor, action, name)),
    saveConfig: async (actor, write) => (await open()).saveConfig(actor, write),
  };
}

/** What the plugins refuse, as the API says it. */
export async function officialPluginCall<Result>(operation: () => Promise<Result>): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    // Other errors pass unchanged, among them the ApiError that propose throws for a waiting card.
    if (!(error instanceof OfficialPluginError)) throw error;
    const { code: reason, message } = error;
    // So up_to_date becomes a conflict, while not_allowlisted and unreviewed_version become
    // forbidden.
    const code = CONFLICTS.includes(reason) ? "conflict" : "forbidden";
    throw new ApiError(code, message, { details: { reason }, cause: error });
  }
}

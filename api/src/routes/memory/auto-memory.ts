/*
 * Lets people read and flip the switch for their own automatic memory. Both routes take the
 * workspace and the person from the request's principal, get the settings for that pair and answer
 * with `{ enabled }`. Neither accepts an id from the caller, so nobody can name another person's
 * switch.
 */
import type { Actor } from "@plenvaro/contracts";
import type { AutoMemorySettings } from "@plenvaro/knowledge";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { principalOf } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";

const SwitchBody = z.object({ enabled: z.boolean() });

/** No role is asked for: everybody reads and sets their own switch. */
export function autoMemoryRoutes(settingsOf: (actor: Actor) => Promise<AutoMemorySettings>): Route[] {
  // Both routes have the same path and differ by method, so the parts they share are written once.
  const common = {
    path: "/v1/settings/auto-memory",
    tag: "memory",
    auth: "bearer",
    assignment: true,
    returns: "{ enabled }",
  } as const;
  return [
    route(
      { ...common, method: "get", operationId: "getAutoMemory", summary: "我的自动记忆开着没有" },
      async (context) => {
        const { workspace_id, person_id } = principalOf(context);
        const settings = await settingsOf({ workspace_id, person_id });
        return ok(context, { enabled: settings.get(workspace_id, person_id) });
      },
    ),
    route(
      {
        ...common,
        method: "put",
        operationId: "putAutoMemory",
        summary: "开关我的自动记忆；关掉后只记明说要记的",
        body: SwitchBody,
      },
      async (context) => {
        // Reading has no such check; a run may see the switch but not set it.
        refuseRuntimeToken(context);
        const { workspace_id, person_id } = principalOf(context);
        const { enabled } = await body(context, SwitchBody);
        const settings = await settingsOf({ workspace_id, person_id });
        // Answers with what `set` returns and not with the value that was sent.
        return ok(context, { enabled: settings.set(workspace_id, person_id, enabled) });
      },
    ),
  ];
}

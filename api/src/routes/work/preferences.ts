/*
 * Lets people read and change two kinds of preference: what their own inbox shows, and settings
 * that hold for the whole brand. Both live behind one port but are keyed differently: inbox calls
 * pass the actor's `person_id`, settings calls pass no person at all. Each pair of routes shares a
 * path and differs by method. Changes are partial, so a client sends just the keys it wants to
 * alter.
 */
import { INBOX_SHOW_SOURCES, type InboxShowPatch, type InboxShowPrefs } from "@plenvaro/contracts/team";
import { z } from "zod";
import { requireBrandOwner } from "../../gateway/guards.ts";
import type { Route } from "../../gateway/route.ts";
import { Id, workRoute, type PortOf } from "./work-route.ts";

export interface WorkPreferencesPort {
  /** Each person's own. */
  inboxShow: {
    get(person_id: string): InboxShowPrefs;
    set(person_id: string, patch: InboxShowPatch): InboxShowPrefs;
  };
  /** The whole brand's. */
  settings: {
    get(): WorkSettings;
    set(patch: Partial<WorkSettings>): WorkSettings;
  };
}

const Settings = z.object({
  /** How long an offer to a colleague stays open. */
  handoff_days: z.int().min(1).max(30),
  /** After how many days without activity a matter is archived. Null: never. */
  archive_idle_days: z.int().min(1).max(3650).nullable(),
});

export type WorkSettings = z.infer<typeof Settings>;

/**
 * Null and absent mean different things here: `{ "archive_idle_days": null }` asks for no
 * archiving, while `{ "handoff_days": 7 }` doesn't mention archiving at all. The bounds still hold
 * for the keys that are sent, so `handoff_days: 31` is rejected.
 */
export const WorkSettingsPatch = Settings.partial();

/**
 * `partialRecord` lets a patch name just some of the sources; a plain `record` over an enum would
 * demand all of them.
 */
const InboxShowBody = z.object({
  sources: z.partialRecord(z.enum(INBOX_SHOW_SOURCES), z.boolean()).optional(),
  positions: z.record(Id, z.boolean()).optional(),
  chat_sound: z.boolean().optional(),
});

/**
 * The person comes from the resolved actor and not from the request, so nobody can name someone
 * else's inbox. The brand's settings can be read without a guard; `requireBrandOwner` is on the
 * patch alone and runs before the body is read.
 */
export function workPreferenceRoutes(portOf: PortOf<WorkPreferencesPort>): Route[] {
  const route = workRoute("work", portOf);
  const show = { path: "/v1/inbox/show", returns: "{ sources, hidden_positions, chat_sound }" };
  const settings = { path: "/v1/work/settings", returns: "{ handoff_days, archive_idle_days }" };
  return [
    route({ ...show, method: "get", operationId: "getInboxShow", summary: "我的收件箱显示什么" }, ({ port, actor }) =>
      port.inboxShow.get(actor.person_id),
    ),
    route(
      { ...show, method: "patch", operationId: "setInboxShow", summary: "改我的收件箱显示什么", body: InboxShowBody },
      ({ port, actor, input }) => port.inboxShow.set(actor.person_id, input),
    ),
    route(
      { ...settings, method: "get", operationId: "getWorkSettings", summary: "交接等几天，闲置几天归档" },
      ({ port }) => port.settings.get(),
    ),
    route(
      {
        ...settings,
        method: "patch",
        operationId: "setWorkSettings",
        summary: "改交接等几天，闲置几天归档",
        guard: requireBrandOwner,
        body: WorkSettingsPatch,
      },
      ({ port, input }) => port.settings.set(input),
    ),
  ];
}

/*
 * Serves the skill handbooks and the changes that each layer lays over them. The routes turn a
 * request into an actor, a skill name and a layer, and a SkillsPort found for that actor does the
 * reading and storing. Reading and changing overlays is for people, undoing an approved change for
 * owners. Saving an overlay has more steps than the rest: a first personal one goes through the
 * similarity guard, then it is stored, then a catalog note is recorded.
 */
import type { Actor } from "@plenvaro/contracts";
import type { ResolvedSkill, SkillOverlay, SkillTier } from "@plenvaro/skills";
import { z } from "zod";
import { queryChoice, queryText } from "../gateway/query-values.ts";
import { body } from "../gateway/request-body.ts";
import type { Route, RouteContext } from "../gateway/route.ts";
import { idText, orgRouteKinds } from "./org/org-requests.ts";
import { type CatalogPort, recordCatalogNote } from "./shared/catalog.ts";
import { duplicateAck, guardSimilar } from "./shared/guard-similar.ts";

/**
 * The one list behind the SkillLayerName type, the body's enum and the query's choices, so a tier
 * added here is accepted in all three.
 */
const OVERLAY_TIERS = ["company", "department", "position", "role", "personal"] as const;

export interface SkillLayerName {
  tier: (typeof OVERLAY_TIERS)[number];
  /** Of a position or a role. */
  scope_id?: string;
}

export interface SkillSummary {
  name: string;
  display_name: string;
  summary: string;
  positions: string[];
  version: string;
  /** The nearest layer that has a say in it. */
  tier: SkillTier;
}

/** Each operation refuses a layer that is not the caller's to read or to change. */
export interface SkillsPort {
  catalog?: CatalogPort;
  list(actor: Actor): SkillSummary[];
  /** As the caller's runs read it. */
  get(actor: Actor, name: string): SkillSummary & Pick<ResolvedSkill, "sections" | "markdown">;
  /** Version 0, without operations, while none is stored. */
  getOverlay(actor: Actor, name: string, layer: SkillLayerName): SkillOverlay;
  setOverlay(actor: Actor, name: string, layer: SkillLayerName, overlay: OverlayInput): SkillOverlay;
  adoptArchived(actor: Actor, name: string, leaver: string): SkillOverlay;
  undoChange(actor: Actor, change_id: string): SkillOverlay;
}

/**
 * One change to one section. Append and replace need a body, remove doesn't: { op: "append",
 * section_id: "intro" } is refused with the error on body. An empty string does count as a body,
 * since only undefined is turned away. A heading is trimmed first and must then be 1 to 80
 * characters on a single line, because the dot matches no line break.
 */
const operation = z
  .object({
    op: z.enum(["append", "replace", "remove"]),
    section_id: z.string().regex(/^[\w-]{1,64}$/),
    body: z.string().max(8_000).optional(),
    heading: z
      .string()
      .trim()
      .regex(/^.{1,80}$/)
      .optional(),
    origin: z.string().max(40).optional(),
  })
  .refine(({ op, body: text }) => op === "remove" || text !== undefined, { path: ["body"], message: "要写正文" });

/**
 * The ops are the layer's whole list and not an addition to it, so a client sends back the ones it
 * wants to keep. An empty list is valid.
 */
const overlayBody = z.object({
  tier: z.enum(OVERLAY_TIERS).default("personal"),
  scope_id: idText.optional(),
  ops: z.array(operation).max(200),
  base_version: z.string().min(1).max(40),
  /** 0 for a new overlay. */
  version: z.int().nonnegative(),
  duplicate_ack: duplicateAck,
});

export type OverlayInput = Pick<z.infer<typeof overlayBody>, "ops" | "base_version">;

/**
 * The owner is the colleague who left, and reaches adoptArchived as its leaver.
 */
const adoptBody = z.object({ owner: idText });
const OVERLAY = "{ skill, tier, owner, ops: [{ op, section_id, body?, heading?, origin? }], base_version, version }";

export function skillRoutes(portOf: (actor: Actor) => Promise<SkillsPort>): Route[] {
  // A run has its skills in the prompt. With a person's token it could write itself a rule.
  const { forPeople, forOwners } = orgRouteKinds(portOf, "skills");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/skills",
        operationId: "listSkills",
        summary: "这个品牌有哪些技能手册",
        returns: "{ skills: [{ name, display_name, summary, positions, version, tier }] }",
      },
      ({ port, actor }) => ({ skills: port.list(actor) }),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/skills/:name",
        operationId: "getSkill",
        summary: "一本技能手册，各层叠好之后我的运行读到的样子",
        returns:
          "{ name, display_name, summary, positions, version, tier, sections: [{ id, heading, body }], markdown }",
      },
      ({ port, actor, path }) => port.get(actor, path("name")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/skills/:name/overlay",
        operationId: "getSkillOverlay",
        summary: "某一层对这本手册改了什么",
        query: { tier: `${OVERLAY_TIERS.join(" / ")}，默认 personal`, scope_id: "哪一个岗位或职责" },
        returns: OVERLAY,
      },
      ({ port, actor, path, context }) => port.getOverlay(actor, path("name"), layerIn(context)),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/skills/:name/overlay",
        operationId: "setSkillOverlay",
        summary: "存下某一层对这本手册的全部改动；ops 为空就是恢复原样",
        body: overlayBody,
        returns: OVERLAY,
      },
      async ({ port, actor, path, context }) => {
        // What remains in overlay after the named fields are taken out is ops and base_version,
        // which is just what OverlayInput holds.
        const { tier, scope_id, version, duplicate_ack: ack, ...overlay } = await body(context, overlayBody);
        const [name, { workspace_id }] = [path("name"), actor];
        const entry_id = `skill:${name}`;
        // A first overlay of the company, a department, a position or a role skips the guard, and
        // so does a later save of a personal one.
        const isNew = tier === "personal" && version === 0;
        // Awaited before anything is stored: if the guard throws, the overlay stays as it was.
        const guard = isNew
          ? await guardSimilar(port, { workspace_id, kind: "skill", title: name, target: entry_id, ack })
          : {};
        const stored = port.setOverlay(actor, name, { tier, scope_id }, overlay);
        // Comes after the store, so a layer that the port refuses leaves no note. When the guard
        // was skipped, it gets an empty object.
        await recordCatalogNote(port, { workspace_id, entry_id, guard });
        return stored;
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/skills/:name/adopt",
        operationId: "adoptArchivedSkill",
        summary: "把离职同事归档的个人层采纳进部门层",
        body: adoptBody,
        returns: OVERLAY,
      },
      async ({ port, actor, path, context }) =>
        port.adoptArchived(actor, path("name"), (await body(context, adoptBody)).owner),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/skills/changes/:id/undo",
        operationId: "undoSkillChange",
        summary: "撤销一次在卡片上批准、已经生效的技能改动",
        returns: OVERLAY,
      },
      ({ port, actor, path }) => port.undoChange(actor, path("id")),
    ),
  ];
}

/**
 * Falls back to the personal tier like overlayBody does, so a read and a save that both leave out
 * the tier mean the same layer.
 */
function layerIn(context: RouteContext): SkillLayerName {
  return { tier: queryChoice(context, "tier", OVERLAY_TIERS) ?? "personal", scope_id: queryText(context, "scope_id") };
}

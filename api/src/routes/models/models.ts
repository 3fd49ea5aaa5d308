/*
 * Builds the HTTP routes under /v1/models as one flat list of Route values. Each handler takes its
 * input from the path, query or body, calls one method of the ModelsPort that belongs to the
 * actor, and answers with the result. Three private builders split the routes by base path and by
 * guard: the reading routes give guardedRoutes no guard of their own, while the source and setting
 * routes give it requireBrandOwner. The builders keep no state, so a route's rights follow from
 * the builder it is written in.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { requireBrandOwner } from "../../gateway/guards.ts";
import { queryChoice, queryTime } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { DefaultsInput, ImageDefaultInput, ModelName, SourceInput } from "./model-inputs.ts";
import { guardedRoutes } from "./model-requests.ts";
import { type ModelsPort, USAGE_GROUPINGS } from "./models-port.ts";

/**
 * The model may be left out. The port then receives undefined in its place, so both test methods
 * have to cope without a model name.
 */
const TestBody = z.object({ model: ModelName.optional() });
/**
 * An empty array passes, so a client can send a choice of no models at all. More than 2000 names
 * are refused before the port is called.
 */
const EnabledBody = z.object({ enabled: z.array(ModelName).max(2000) });
/**
 * The flag has no default: an empty object is refused instead of being read as false.
 */
const InheritBody = z.object({ inherit_org: z.boolean() });

/**
 * These `returns` texts are plain strings, which the type checker can't compare with what the port
 * gives back. When a port method's answer changes shape, change its text by hand.
 */
const TEST = "{ ok, at, model, duration_ms, status, error, vision }";
/**
 * Shared by the four routes that answer with a source's model list: reading it, setting it,
 * refreshing it and marking it as seen.
 */
const ENABLED = "{ provider_id, models, notice }";
/**
 * Shared by reading the defaults, replacing them and setting the image model, so a client can
 * redraw the same settings from any of the three answers.
 */
const DEFAULTS = "{ default, effective_default, by_purpose, budget, source_order, image, decisions, retired_swaps }";

type PortOf = (actor: Actor) => Promise<ModelsPort>;

/** Every member of a brand may see what answers there. Only its owner changes that, or sees who used how much. */
export function modelRoutes(portOf: PortOf): Route[] {
  // The three lists overlap in path but not in method and path together: GET /defaults comes from
  // the first and PUT /defaults from the last.
  return [...readingRoutes(portOf), ...sourceRoutes(portOf), ...settingRoutes(portOf)];
}

/**
 * Holds the routes open to members who don't own the brand. The choices depend on the person as
 * well, which is why that handler alone passes actor.person_id.
 */
function readingRoutes(portOf: PortOf): Route[] {
  // No third argument here, so requireBrandOwner doesn't apply. A route that changes something, or
  // that shows usage, belongs in one of the other two builders.
  const route = guardedRoutes("/v1/models", portOf);
  return [
    route(
      "get",
      "",
      {
        operationId: "listModelChoices",
        summary: "我能选的模型和思考档位",
        returns: "{ configured, default, choices }",
      },
      ({ port, actor }) => port.choices(actor.person_id),
    ),
    route(
      "get",
      "/providers",
      { operationId: "listModelSources", summary: "模型来源（不含 key）", returns: "{ providers, inherit_org }" },
      ({ port }) => port.sources(),
    ),
    route(
      "get",
      "/providers/:id/models",
      { operationId: "listSourceModels", summary: "一个来源的模型目录", returns: ENABLED },
      ({ port, id }) => port.enabledModels(id),
    ),
    route(
      "get",
      "/defaults",
      { operationId: "getModelDefaults", summary: "默认模型、预算和来源顺序", returns: DEFAULTS },
      ({ port }) => port.defaults(),
    ),
    route(
      "get",
      "/prices",
      { operationId: "getModelPrices", summary: "各家的价目", returns: "{ vendors, refreshed_at }" },
      ({ port }) => port.prices(),
    ),
    route(
      "get",
      "/budget",
      { operationId: "getModelBudget", summary: "今天和本月花了多少", returns: "{ caps, spent, day, month }" },
      ({ port }) => port.budget(),
    ),
  ];
}

/**
 * Where a route takes a body, its schema is named twice: in the description as `body`, and in the
 * handler's call to body(), which gives the port its typed value. Keep both the same, or the
 * described input and the accepted input drift apart.
 */
function sourceRoutes(portOf: PortOf): Route[] {
  // The base path already ends in :id, so the paths below are relative to one source: "" is
  // /v1/models/providers/:id itself and "/test" is /v1/models/providers/:id/test. The handlers
  // receive that segment as `id`.
  const route = guardedRoutes("/v1/models/providers/:id", portOf, requireBrandOwner);
  return [
    route(
      "put",
      "",
      {
        operationId: "saveModelSource",
        summary: "保存一个模型来源和它的 key；没写的成员不变",
        body: SourceInput,
        humanOnly: "credentials",
        returns: "{ id, kind, label, base_url, model, has_key, usable }",
      },
      async ({ port, id, context }) => port.saveSource(id, await body(context, SourceInput)),
    ),
    route(
      "delete",
      "",
      { operationId: "removeModelSource", summary: "删掉一个来源和它的 key", returns: "{ removed }" },
      ({ port, id }) => {
        // The answer doesn't come from the port. It is built after the call, so an error thrown by
        // removeSource goes out in its place.
        port.removeSource(id);
        return { removed: true };
      },
    ),
    route(
      "post",
      "/test",
      { operationId: "testModelSource", summary: "问这个来源一句，看通不通", body: TestBody, returns: TEST },
      async ({ port, actor, id, context }) => port.testSource(actor, id, (await body(context, TestBody)).model),
    ),
    route(
      "post",
      "/vision-test",
      { operationId: "testModelVision", summary: "看这个模型能不能读图", body: TestBody, returns: TEST },
      async ({ port, actor, id, context }) => port.testVision(actor, id, (await body(context, TestBody)).model),
    ),
    route(
      "put",
      "/models",
      { operationId: "setEnabledModels", summary: "选哪些模型出现在选择器里", body: EnabledBody, returns: ENABLED },
      async ({ port, id, context }) => port.setEnabledModels(id, (await body(context, EnabledBody)).enabled),
    ),
    route(
      "post",
      "/models/refresh",
      { operationId: "refreshSourceModels", summary: "向来源读一遍它的模型目录", returns: ENABLED },
      ({ port, actor, id }) => port.refreshModels(actor, id),
    ),
    route(
      "post",
      "/models/seen",
      { operationId: "markSourceModelsSeen", summary: "新模型看过了", returns: ENABLED },
      ({ port, id }) => port.markModelsSeen(id),
    ),
  ];
}

/**
 * Brand-wide settings, which name no source in their path. Usage is a GET but stands here and not
 * among the reading routes, because it needs the owner's guard.
 */
function settingRoutes(portOf: PortOf): Route[] {
  // Same base path as in readingRoutes, with the guard added. That lets one address be read by
  // members and written by the owner.
  const route = guardedRoutes("/v1/models", portOf, requireBrandOwner);
  return [
    route(
      "put",
      "/defaults",
      {
        operationId: "setModelDefaults",
        summary: "改默认模型、按用途的模型、预算或来源顺序；写了的成员整个替换",
        body: DefaultsInput,
        returns: DEFAULTS,
      },
      async ({ port, context }) => port.setDefaults(await body(context, DefaultsInput)),
    ),
    route(
      "put",
      "/image",
      { operationId: "setImageModel", summary: "选出图的来源和模型", body: ImageDefaultInput, returns: DEFAULTS },
      async ({ port, context }) => port.setImageDefault(await body(context, ImageDefaultInput)),
    ),
    route(
      "put",
      "/inherit",
      {
        operationId: "setModelInheritance",
        summary: "这个品牌是否跟着公司的模型设置",
        body: InheritBody,
        returns: "{ inherit_org, company_workspace_id }",
      },
      async ({ port, context }) => port.setInheritsOrg((await body(context, InheritBody)).inherit_org),
    ),
    route(
      "post",
      "/prices/refresh",
      { operationId: "refreshModelPrices", summary: "重读所用厂商的价目页", returns: "{ vendors, updated_providers }" },
      ({ port }) => port.refreshPrices(),
    ),
    route(
      "get",
      "/usage",
      {
        operationId: "getModelUsage",
        summary: "模型用量和花费",
        params: [
          { name: "since", in: "query", description: "ISO 时间，默认本月初（UTC）" },
          { name: "until", in: "query", description: "ISO 时间" },
          { name: "group_by", in: "query", description: USAGE_GROUPINGS.join(" / ") },
        ],
        returns: "{ since, until, group_by, total, groups }",
      },
      ({ port, context }) =>
        port.usage({
          since: queryTime(context, "since"),
          until: queryTime(context, "until"),
          group_by: queryChoice(context, "group_by", USAGE_GROUPINGS),
        }),
    ),
  ];
}

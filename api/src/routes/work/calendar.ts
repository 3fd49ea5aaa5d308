/*
 * Serves a person's calendar, proposals for free slots, and working hours. The handlers get port,
 * actor and parsed input from workRoute and mostly pass them on. The work done here is on the
 * calendar's query: the helpers at the end turn it into a range and a list of layers, and throw
 * before the port is called if either makes no sense.
 */
import type { TimeRange } from "@plenvaro/work";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { queryChoice, queryList, queryTime } from "../../gateway/query-values.ts";
import type { Route, RouteContext } from "../../gateway/route.ts";
import type { CalendarLayer, PlanningPort } from "./planning-port.ts";
import { Id, Instant, workRoute, type PortOf } from "./work-route.ts";

/**
 * Used for the check, the help text and the error details. The type catches a misspelt entry but
 * not a missing one, so a new layer must be added here too or requests for it are refused.
 */
const LAYERS: readonly CalendarLayer[] = [
  "todo",
  "meeting",
  "card_due",
  "scheduled_task",
  "social_post",
  "kol_deliverable",
  "standby",
];

/**
 * The offset runs from -12 to +14 hours, counted as positive east of UTC: UTC+8 is 480.
 */
const SlotsBody = z.object({
  from: Instant,
  to: Instant,
  todo_ids: z.array(Id).max(50),
  tz_offset_minutes: z.int().min(-720).max(840).optional(),
});
/**
 * By the route's summary, a field left out goes back to its default. A client that changes one
 * value must therefore send the others as well.
 */
const HoursBody = z
  .object({
    start_min: z.number(),
    end_min: z.number(),
    weekends: z.boolean(),
    live_buffer_min: z.number(),
    avoid_lunch: z.boolean(),
  })
  .partial();

export function calendarRoutes(portOf: PortOf<PlanningPort>): Route[] {
  const route = workRoute("calendar", portOf);
  const hours = { path: "/v1/work/hours", returns: "WorkHours" };
  return [
    route(
      {
        method: "get",
        path: "/v1/calendar",
        operationId: "getCalendar",
        summary: "我的日历，早的在前",
        query: {
          from: "从这个时间起；和 to 都不给就是今天",
          to: "到这个时间为止，不含",
          sources: `只要这些图层，逗号分开：${LAYERS.join(" / ")}`,
          include_done: "true 连做完的待办也列",
        },
        returns: "{ items }",
      },
      async ({ port, actor, context }) => ({
        items: await port.calendar(actor, {
          range: rangeIn(context),
          layers: parseSources(queryList(context, "sources")),
          include_done: queryChoice(context, "include_done", ["true", "false"]) === "true",
        }),
      }),
    ),
    route(
      {
        method: "post",
        path: "/v1/calendar/slots",
        operationId: "proposeSlots",
        summary: "给我的几条待办找空档；只给建议，什么都不改",
        body: SlotsBody,
        returns: "{ proposals }",
      },
      async ({ port, actor, input }) => ({ proposals: await port.proposeSlots(actor, input) }),
    ),
    route({ ...hours, method: "get", operationId: "getWorkHours", summary: "我的工作时间" }, ({ port, actor }) =>
      port.workHours(actor),
    ),
    route(
      {
        ...hours,
        method: "put",
        operationId: "setWorkHours",
        summary: "改我的工作时间；没给的回到默认",
        body: HoursBody,
      },
      ({ port, actor, input }) => port.setWorkHours(actor, input),
    ),
  ];
}

/**
 * With neither bound the result is undefined, and the port picks the default. One bound alone is
 * refused, and so are equal ones: `to` is exclusive, so 09:00 to 09:00 would hold nothing.
 */
function rangeIn(context: RouteContext): TimeRange | undefined {
  const [from, to] = [queryTime(context, "from"), queryTime(context, "to")];
  if (from === undefined && to === undefined) return undefined;
  if (from === undefined || to === undefined || to <= from) {
    throw new ApiError("invalid_input", "from 和 to 要一起给，to 要晚于 from");
  }
  return { from, to };
}

function parseSources(names: string[] | undefined): CalendarLayer[] | undefined {
  if (!names) return undefined;
  const unknown = names.filter((name) => !isLayer(name));
  // Nothing is dropped by this filter, as unknown names were ruled out just before. It is there to
  // narrow the type from string.
  if (unknown.length === 0) return [...new Set(names.filter(isLayer))];
  throw new ApiError("invalid_input", `认不出这些图层：${unknown.join(", ")}`, { details: { allowed: LAYERS } });
}

function isLayer(name: string): name is CalendarLayer {
  return LAYERS.some((layer) => layer === name);
}

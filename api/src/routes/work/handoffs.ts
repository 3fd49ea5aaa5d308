import type { Actor } from "@plenvaro/contracts";
import type { HandoffItem, HandoffRef, Matter, MatterEvent, Todo } from "@plenvaro/work";
import { z } from "zod";
import { refuseRuntimeToken, requireBrandOwner } from "../../gateway/guards.ts";
import { queryChoice } from "../../gateway/query-values.ts";
import type { Route } from "../../gateway/route.ts";
import { Id, workRoute, type PortOf } from "./work-route.ts";

/** A matter or todo that the actor may not see is not found. */
export interface HandoffsPort {
  offer(actor: Actor, ref: HandoffRef, offer: { to: string; note?: string | undefined }): Promise<HandoffItem>;
  /** Into the assignment that `option_id` names, as on the card; else into the one that fits best. */
  accept(actor: Actor, ref: HandoffRef, option_id: string | undefined): Promise<HandoffItem>;
  decline(actor: Actor, ref: HandoffRef, reason: string | undefined): Promise<HandoffItem>;
  withdraw(actor: Actor, ref: HandoffRef): Promise<HandoffItem>;
  /** Dismisses the notice of an outcome, or of a dispatch. */
  markSeen(actor: Actor, ref: HandoffRef): void;
  /**
   * The route gives `all` as true only for the query value "true". A missing value and "false"
   * both come out as false.
   */
  list(actor: Actor, query: { all: boolean }): Promise<HandoffLists>;
  /** The least busy first. */
  colleagues(actor: Actor): ColleagueRow[];
  /** Of this month, the most tokens first. */
  peopleUsage(): Promise<UsageRow[]>;
  /**
   * Takes a bare person id. The route passes the actor's own and nothing from the request, which
   * is what keeps an export to the caller's own work.
   */
  exportOf(person_id: string): WorkExport;
}

export interface HandoffLists {
  to_me: HandoffItem[];
  from_me: HandoffItem[];
  /** Only when there are any. */
  dispatched?: HandoffItem[];
}

export interface ColleagueRow {
  person_id: string;
  name: string;
  in_progress: number;
  /** The same, in words. */
  load: string;
  /**
   * Either true or absent, not false.
   */
  initiator?: true;
}

export interface UsageRow {
  person_id: string;
  name: string;
  calls: number;
  tokens: number;
}

export interface WorkExport {
  exported_at: string;
  /**
   * Of each event, only the time, kind and text are part of the export's type.
   */
  matters: { matter: Matter; timeline: Pick<MatterEvent, "at" | "kind" | "text">[] }[];
  todos: Todo[];
}

/**
 * Shared by the note on an offer and the reason for declining, so a change to the limit reaches
 * both.
 */
const Words = z.string().max(2000).optional();
const OfferBody = z.object({ to: Id, note: Words });
const AcceptBody = z.object({ option_id: Id.optional() });
const DeclineBody = z.object({ reason: Words });

export function handoffRoutes(portOf: PortOf<HandoffsPort>): Route[] {
  const route = workRoute("handoff", portOf);
  // `as const` keeps `method` as the literal "get". Without it the type would widen to string,
  // which a declaration that expects particular methods wouldn't accept.
  const reading = (path: string, operationId: string, summary: string, returns: string) =>
    ({ method: "get", path, operationId, summary, returns }) as const;
  // The usage report covers everybody and its port method takes no actor, so the limit on who sees
  // it comes from requireBrandOwner. The export's guard turns away runtime tokens instead.
  return [
    route(
      {
        ...reading("/v1/handoffs", "listHandoffs", "交给我的和我交出去的", "{ to_me, from_me, dispatched? }"),
        query: { all: "true 连看过的和撤回的也列" },
      },
      ({ port, actor, context }) =>
        port.list(actor, { all: queryChoice(context, "all", ["true", "false"]) === "true" }),
    ),
    ...stepRoutes(portOf, "matter", "Matter"),
    ...stepRoutes(portOf, "todo", "Todo"),
    route(
      reading("/v1/work/colleagues", "listColleagues", "同事们，手上事少的在前", "{ items }"),
      ({ port, actor }) => ({
        items: port.colleagues(actor),
      }),
    ),
    route(
      {
        ...reading("/v1/work/usage", "getPeopleUsage", "这个月每个人用了多少模型", "{ items }"),
        guard: requireBrandOwner,
      },
      async ({ port }) => ({ items: await port.peopleUsage() }),
    ),
    route(
      {
        ...reading("/v1/work/export", "exportMyWork", "导出我自己的事和待办", "{ exported_at, matters, todos }"),
        guard: refuseRuntimeToken,
        humanOnly: "工作记录只能由本人导出",
      },
      ({ port, actor }) => port.exportOf(actor.person_id),
    ),
  ];
}

function stepRoutes(portOf: PortOf<HandoffsPort>, kind: HandoffRef["kind"], noun: string): Route[] {
  const route = workRoute("handoff", portOf);
  const step = (verb: string, summary: string) =>
    ({
      method: "post",
      path: `/v1/handoffs/${kind}/:id/${verb}`,
      operationId: `${verb}${noun}Handoff`,
      summary,
      returns: "HandoffItem",
    }) as const;
  return [
    route(
      { ...step("offer", "交给同事；主管交给自己带的人就是直接派"), body: OfferBody },
      ({ port, actor, id, input }) => port.offer(actor, { kind, id }, input),
    ),
    route({ ...step("accept", "接下"), body: AcceptBody }, ({ port, actor, id, input }) =>
      port.accept(actor, { kind, id }, input.option_id),
    ),
    route({ ...step("decline", "不接"), body: DeclineBody }, ({ port, actor, id, input }) =>
      port.decline(actor, { kind, id }, input.reason),
    ),
    route(step("withdraw", "撤回，不交了"), ({ port, actor, id }) => port.withdraw(actor, { kind, id })),
    route({ ...step("dismiss", "结果知道了，不用再提示"), returns: "{ ok }" }, ({ port, actor, id }) => {
      // markSeen returns nothing, so the answer is made here. That is also why this route
      // overrides the `returns` that `step` filled in: the later key wins over the spread.
      port.markSeen(actor, { kind, id });
      return { ok: true };
    }),
  ];
}

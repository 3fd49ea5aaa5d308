/*
 * Serves what a person does through the positions they hold: seeing their abilities, board and
 * weekly report, and opening or moving matters. Handlers take the person's id from the actor,
 * never from the path or the body, and leave it to the port to check that the position is theirs.
 * The routes that open or move a matter share one order: refuse a runtime token, parse the body,
 * then call the port with the ids added.
 */
import type { Actor } from "@plenvaro/contracts";
import type { PositionWeeklyReport } from "@plenvaro/contracts/reports";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import type {
  BoardRow,
  HeldPosition,
  MovedMatter,
  OpenedMatter,
  PositionSummary,
  ScopeSummary,
} from "./position-views.ts";

/** A position is named by its id, or by the person's assignment in it. One that they don't hold is not found. */
export interface PositionsPort {
  mine(person_id: string): HeldPosition[];
  summary(person_id: string, id: string): PositionSummary;
  /**
   * Not tied to a person, unlike its neighbours, so an unknown scope comes back as undefined and
   * the route turns it into an error.
   */
  scopeSummary(scope_id: string): ScopeSummary | undefined;
  board(person_id: string, id: string): Promise<BoardRow[]>;
  /**
   * `week_of` arrives as the text from the query string, so reading it as a day is the
   * implementation's task. Left out, it means the current week.
   */
  weeklyReport(person_id: string, id: string, week_of?: string): Promise<PositionWeeklyReport>;
  /**
   * The body's fields with the two ids added. When no duty can be chosen from the words, the
   * result carries a card_id and nothing runs yet.
   */
  open(opening: PositionOpening & { position_id: string; person_id: string }): Promise<OpenedMatter>;
  promote(move: MatterMove): Promise<MovedMatter>;
  reroute(move: MatterMove & { role_id: string }): Promise<MovedMatter>;
}

export interface MatterMove {
  matter_id: string;
  person_id: string;
  /** A run is to start afterwards. */
  run?: boolean;
}

/**
 * Each field may be missing, so an implementation of open has to cope without any of them. Lengths
 * are capped, but the texts are not trimmed.
 */
const openingBody = z.object({
  title: z.string().max(200).optional(),
  /** What is to be done or answered. */
  summary: z.string().max(100_000).optional(),
  role_id: idText.optional(),
  /** Without it the words decide between "task" and "ask". A quick question stays out of the lists. */
  mode: z.enum(["task", "ask", "quick"]).optional(),
});
const promoteBody = z.object({ run: z.boolean().optional() });
/**
 * Adds a required role_id to the optional `run`, matching what reroute expects beyond the two ids.
 */
const rerouteBody = promoteBody.extend({ role_id: idText });

export type PositionOpening = z.infer<typeof openingBody>;

export function positionRoutes(portOf: (actor: Actor) => Promise<PositionsPort>): Route[] {
  // Even the routes that write use forMembers, so whether the person holds the position is decided
  // in the port.
  const { forMembers } = orgRouteKinds(portOf, "positions");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/positions",
        operationId: "listMyPositions",
        summary: "我名下的岗位，各有哪些职责",
        returns: "[{ position_id, name, icon?, general, roles: [{ role_id, name, my_assignment_id?, … }] }]",
      },
      ({ port, actor }) => port.mine(actor.person_id),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/positions/:id/abilities",
        operationId: "getPositionAbilities",
        summary: "我的一个岗位能做什么、看得到哪些数据",
        returns: "{ position_id, name, persona_hint?, roles, capabilities, panels, domains, role_summaries }",
      },
      ({ port, actor, path }) => port.summary(actor.person_id, path("id")),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/scopes/:id",
        operationId: "getScopeSummary",
        summary: "任何一个岗位或一条职责管什么",
        returns: "{ scope_id, label?, roles, capabilities, panels, domains, descriptions }",
      },
      ({ port, path }) => {
        const summary = port.scopeSummary(path("id"));
        // Without this check an unknown id would be answered as a success with no summary in it.
        if (!summary) throw new ApiError("not_found", `没有这个岗位：${path("id")}`);
        return summary;
      },
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/positions/:id/matters",
        operationId: "getPositionBoard",
        summary: "我在这个岗位里最近的 50 件没结的事：在做、卡住还是做完了",
        returns: "[{ matter, group, stuck_reason?, result_ready?, running, open_cards }]",
      },
      ({ port, actor, path }) => port.board(actor.person_id, path("id")),
    ),
    forMembers(
      {
        method: "post",
        path: "/v1/positions/:id/matters",
        operationId: "openInPosition",
        summary: "向岗位交代一件事或问一句；按内容挑职责，挑不出来就出一张卡问我",
        body: openingBody,
        status: 201,
        returns: "{ matter, route, run_id?, card_id? }",
      },
      async ({ port, actor: { person_id }, context, path }) => {
        // Comes first, so a refused request is turned away before its body is read or a matter is
        // opened.
        refuseRuntimeToken(context);
        // The ids come after the spread, so they would win over fields of the same name in the
        // body.
        return port.open({ ...(await body(context, openingBody)), person_id, position_id: path("id") });
      },
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/positions/:id/weekly-report",
        operationId: "getPositionWeeklyReport",
        summary: "岗位周报；负责人看到岗位里所有人的，其他人看到自己的",
        query: { week_of: "那一周里的任何一天；默认本周" },
        returns: "{ position_id, week, empty, summary?, funnel?, credits?, anomalies?, business?, rapport?, advisor? }",
      },
      ({ port, actor, context, path }) => port.weeklyReport(actor.person_id, path("id"), queryText(context, "week_of")),
    ),
    forMembers(
      {
        method: "post",
        path: "/v1/matters/:id/promote",
        operationId: "promoteAsk",
        summary: "把在岗位里问的一句转成任务",
        body: promoteBody,
        returns: "{ matter, run_id? }",
      },
      async ({ port, actor: { person_id }, context, path }) => {
        refuseRuntimeToken(context);
        // Here the id in the path is a matter's, not a position's. For person p1, posting { run:
        // true } to /v1/matters/m1/promote gives the port { run: true, person_id: "p1", matter_id:
        // "m1" }.
        return port.promote({ ...(await body(context, promoteBody)), person_id, matter_id: path("id") });
      },
    ),
    forMembers(
      {
        method: "post",
        path: "/v1/matters/:id/reroute",
        operationId: "rerouteMatter",
        summary: "把一件事换到我的另一条职责；正在跑的那次会停下",
        body: rerouteBody,
        returns: "{ matter, run_id? }",
      },
      async ({ port, actor: { person_id }, context, path }) => {
        refuseRuntimeToken(context);
        // The body is parsed before reroute is called, so a request without role_id fails while
        // the current run is still untouched.
        return port.reroute({ ...(await body(context, rerouteBody)), person_id, matter_id: path("id") });
      },
    ),
  ];
}

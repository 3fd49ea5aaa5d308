/*
 * Lets members see when each weekly report is due and lets a person move one by describing the new
 * time in words. Reports are addressed by `key`, and the words go to `retime` as they were sent.
 * Making sense of them is left to the port. Both routes answer with a list of times, so a client
 * can redraw its list after a change without asking again.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface WeeklyReportTime {
  key: string;
  task_id: string;
  state: string;
  /** Such as "周一 09:00". Nothing once its task was given a time that isn't weekly. */
  when: string | undefined;
}

export interface WeeklyReportsPort {
  list(): WeeklyReportTime[];
  retime(actor: Actor, key: string, words: string): Promise<WeeklyReportTime[]>;
}

/**
 * Bounds only the length, at 200 characters. An empty text gets past this check and reaches
 * `retime`.
 */
const TimeBody = z.object({ when: z.string().max(200) });
const TIMES = "{ key, task_id, state, when? }[]";

export function weeklyReportRoutes(portOf: (actor: Actor) => Promise<WeeklyReportsPort>): Route[] {
  const { forMembers, forPeople } = orgRouteKinds(portOf, "schedule");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/weekly-reports",
        operationId: "listWeeklyReportTimes",
        summary: "各份周报什么时候出",
        returns: TIMES,
      },
      ({ port }) => port.list(),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/weekly-reports/:key",
        operationId: "setWeeklyReportTime",
        summary: "用一句话改一份周报的时间",
        body: TimeBody,
        returns: TIMES,
      },
      async ({ port, actor, context, path }) => port.retime(actor, path("key"), (await body(context, TimeBody)).when),
    ),
  ];
}

/*
 * Lists a brand's weekly report tasks and moves them to a time given in words. Both ways go
 * through one lookup, from the report's key to its handler and on to the tasks with that handler.
 */
import { ApiError } from "@plenvaro/api";
import type { WeeklyReportsPort } from "@plenvaro/api/routes/weekly-reports";
import type { ScheduledTask, Scheduler } from "@plenvaro/schedule/scheduling";
import { zoneOf } from "../assembly/brand-zone.ts";
import type { Brand } from "../assembly/brand.ts";
import { schedule } from "../schedule/feature.ts";
import { formatWeekly, parseWeekly } from "../work/index.ts";
import { WEEKLY_REPORTS } from "./names.ts";

/**
 * An unknown key gives an empty list, as does a report whose tasks have all ended.
 */
export function weeklyReportTasks(scheduler: Scheduler, workspace_id: string, key: string): ScheduledTask[] {
  const handler = WEEKLY_REPORTS.get(key);
  return handler === undefined ? [] : scheduler.list({ workspace_id, handler, state: ["active", "paused"] });
}

/** Shows and sets, in a person's words, when the weekly reports come. */
export async function weeklyReportsOf(brand: Brand): Promise<WeeklyReportsPort> {
  const { tasks } = await brand.use(schedule);
  const { scheduler } = await brand.server.shared(schedule).open();
  const list = () =>
    [...WEEKLY_REPORTS.keys()].flatMap((key) =>
      weeklyReportTasks(scheduler, brand.id, key).map((task) => ({
        key,
        task_id: task.id,
        state: task.state,
        when: formatWeekly(task),
      })),
    );
  return {
    list,
    async retime(actor, key, words) {
      // Looked up before the words are parsed, so a missing report is named as such even when the
      // time is unreadable too.
      const found = weeklyReportTasks(scheduler, brand.id, key);
      if (found.length === 0) throw new ApiError("not_found", `没有这份周报：${key}`);
      const time = parseWeekly(words);
      if (!time) throw new ApiError("invalid_input", "没看出是周几、几点。可以这样写：每周五下午3点半");
      // Weekday 5, hour 15 and minute 30 give `30 15 * * 5`, read in the brand's zone.
      const trigger = {
        kind: "cron",
        expr: `${time.minute} ${time.hour} * * ${time.weekday}`,
        tz: zoneOf(brand),
      } as const;
      // One after another: a failure ends the loop, with the tasks before it already moved.
      for (const { id } of found) await tasks.update(actor, id, { trigger });
      return list();
    },
  };
}

/*
 * Declares the recurring jobs as data: a title, a time, a run and, for some, a test of whether the
 * server has the service they need. The work itself lies in modules that are imported when a run
 * asks for them. `start` makes the slots that these tests and the housekeeping runs read, and also
 * gives the schedule its rule for who may change a weekly report.
 */
import { holdsOwnerRole, type Route } from "@plenvaro/api";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { ReviewKind } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature, type Job } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { schedule } from "../schedule/feature.ts";
import { PLAN_RELAY_HANDLER, WEEKLY_REPORTS } from "./names.ts";
import type { JobSlots } from "./slots.ts";

/**
 * These three load their module on the first call; later calls get the same one from the module
 * cache.
 */
const plans = () => import("./plans.ts");
const reviews = () => import("./reviews.ts");
const housekeeping = () => import("./housekeeping.ts");
/**
 * `jobs` is defined further down, so this may be called only once the module has loaded, as the
 * callbacks below do.
 */
const slotsOf = (server: Server): JobSlots => server.shared(jobs);

/**
 * `fire` is passed on because the period follows from when the run was due. The month's job fires
 * on each day from the 28th: in a month of 30 days the runs on the 28th and 29th skip, and the one
 * on the 30th makes the review.
 */
function review(kind: ReviewKind, title: string, cron: string): Job<Brand> {
  return { title, cron, run: async (brand, _signal, fire) => (await reviews()).reviewPeriod(brand, kind, fire) };
}

/** The system jobs that join several features: the plans and reviews that come by themselves, and housekeeping. */
export const jobs: Feature<Brand, JobSlots> = defineFeature<Brand, JobSlots>({
  name: "jobs",
  start(server): JobSlots {
    // Undefined means that the handler is no weekly report and this rule has nothing to say about
    // it.
    server.shared(schedule).sharedReportAccess = (actor, handler) => {
      if (![...WEEKLY_REPORTS.values()].includes(handler)) return undefined;
      return holdsOwnerRole(server, actor) ? { ok: true } : { ok: false, message: "周报是整个品牌的，只有负责人能改" };
    };
    return { rawStores: {} };
  },
  install: async (brand) => brand,
  paths: ["/v1/weekly-reports"],
  async routes(brandOf): Promise<Route[]> {
    const { weeklyReportRoutes } = await import("@plenvaro/api/routes/weekly-reports");
    const { weeklyReportsOf } = await import("./weekly-reports.ts");
    return weeklyReportRoutes(async (actor) => weeklyReportsOf(await brandOf(actor)));
  },
  handlers: { [PLAN_RELAY_HANDLER]: { run: async (brand, fire) => (await plans()).relayPlan(brand, fire) } },
  jobs: {
    "daily-plans": {
      title: "今天的计划",
      cron: "0 8 * * *",
      run: async (brand) => (await plans()).draftPlansFor(brand),
    },
    "day-review": review("day", "每日复盘", "0 18 * * *"),
    "week-review": review("week", "每周复盘", "0 20 * * 0"),
    "month-review": review("month", "月底复盘", "0 21 28-31 * *"),
    "stale-reviews": {
      title: "收起过时的复盘卡",
      cron: "30 7 * * *",
      run: async (brand) => ({ work_done: await (await reviews()).sweepStaleReviews(brand) }),
    },
    "price-refresh": {
      title: "更新模型价目",
      cron: "0 4 * * 1",
      run: async (brand) => (await housekeeping()).refreshPrices(brand),
    },
    "token-refresh": {
      title: "给连接续期",
      everyMs: MINUTE_MS,
      isServed: (server) => slotsOf(server).tokens !== undefined,
      // The run gives its task a new trigger for the next check, which takes the place of the
      // interval above.
      run: async (brand, _signal, fire) => (await housekeeping()).refreshTokens(brand, slotsOf(brand.server), fire),
    },
    "daily-learning": {
      title: "每日学习",
      cron: "0 2 * * *",
      isServed: (server) => slotsOf(server).learning !== undefined,
      run: async (brand) => (await housekeeping()).proposeLessons(brand, slotsOf(brand.server)),
    },
    "weekly-skills": {
      title: "每周整理技能",
      cron: "30 2 * * 1",
      isServed: (server) => slotsOf(server).skills !== undefined,
      run: async (brand) => (await housekeeping()).consolidateSkills(brand, slotsOf(brand.server)),
    },
    "raw-stores": {
      title: "清理过期的原始记录",
      cron: "0 3 * * *",
      // One store is enough for the job to be served; pruning counts 0 for those that are absent.
      isServed: (server) => Object.keys(slotsOf(server).rawStores).length > 0,
      run: async (brand, _signal, { at }) => (await housekeeping()).pruneRawStores(brand, slotsOf(brand.server), at),
    },
  },
});

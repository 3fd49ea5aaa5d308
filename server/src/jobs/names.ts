export const PLAN_RELAY_HANDLER = "jobs.plan-from-review";

/** The reports that come once a week, by key, each with the handler of its tasks. A brand's owners steer them. */
export const WEEKLY_REPORTS: ReadonlyMap<string, string> = new Map([["review", "jobs.week-review"]]);

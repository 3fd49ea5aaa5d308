import { messageOf } from "@quorvane-ai/kiv-error";

export interface HousekeepingDeps {
  approvals: {
    expire(now: string): Promise<{ id: string }[]>;
    escalate(now: string): Promise<{ id: string }[]>;
  };
  now?(): string;
  /** Gives how many reminders went out. */
  remind?(now: string): number | Promise<number>;
}

export interface HousekeepingReport {
  expired: string[];
  escalated: string[];
  failed: { step: "expire" | "escalate" | "remind"; error: string }[];
  reminded?: number;
}

/** Expires first, so that nobody is asked about a card that is over. A step that fails doesn't stop the next. */
export async function runApprovalHousekeeping(deps: HousekeepingDeps, at: string): Promise<HousekeepingReport> {
  const now = deps.now?.() ?? at;
  const failed: HousekeepingReport["failed"] = [];
  const attempt = async <Result>(step: (typeof failed)[number]["step"], run: () => Result | Promise<Result>) => {
    try {
      return await run();
    } catch (error) {
      failed.push({ step, error: messageOf(error) });
      return undefined;
    }
  };
  const expired = (await attempt("expire", () => deps.approvals.expire(now))) ?? [];
  const escalated = (await attempt("escalate", () => deps.approvals.escalate(now))) ?? [];
  const report = { expired: expired.map(({ id }) => id), escalated: escalated.map(({ id }) => id), failed };
  if (!deps.remind) return report;
  return { ...report, reminded: (await attempt("remind", () => deps.remind?.(now))) ?? 0 };
}

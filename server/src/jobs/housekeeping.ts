/*
 * Does the upkeep behind the system jobs: model prices, tokens, lessons, skills and old raw
 * records. All but the prices work through services from the slots, and a missing service counts
 * as nothing to do. The results are figures for the run, with `work_done` for what was changed or
 * proposed; the token refresh gives the time of its next check instead.
 */
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { FireContext } from "@plenvaro/schedule/scheduling";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import { schedule } from "../schedule/feature.ts";
import type { JobSlots } from "./slots.ts";

export const DEFAULT_RAW_RETENTION_DAYS = 90;
const TOKEN_IDLE_INTERVAL_MS = HOUR_MS;
const TOKEN_REFRESH_LEAD_MS = 10 * MINUTE_MS;

export async function refreshPrices(brand: Brand) {
  const { desk } = await brand.use(models);
  if (brand.halt.isHalted("outbound")) return { skipped: "halted" };
  // The company's first brand reads them for those that follow it.
  if (desk.sources().inherit_org) return { skipped: "follows_company" };
  const { vendors, updated_providers } = await desk.refreshPrices();
  const vendors_ok = vendors.filter(({ ok }) => ok).length;
  // `work_done` counts updated providers, so a run in which the vendors answer but no provider is
  // updated gives 0.
  return { vendors_ok, vendors_total: vendors.length, updated_providers, work_done: updated_providers.length };
}

/** It plans its own next run, also after a failure: else one bad answer would end the refreshing for good. */
export async function refreshTokens(brand: Brand, { tokens }: JobSlots, { task, signal }: FireContext) {
  const { scheduler } = await brand.server.shared(schedule).open();
  // Moves this task's own trigger. Given the present time as the only expiry, it lands one minute
  // ahead.
  const checkAgain = (expiries: readonly string[]): string => {
    const at = nextTokenCheck(expiries, brand.clock.now());
    scheduler.update(task.id, { trigger: { kind: "once", at } });
    return at;
  };
  // For a refresh that outlives its deadline: a task without a next time would have ended by then.
  checkAgain([brand.clock.now()]);
  try {
    await tokens?.refresh(brand, signal);
    // The expiries are read after the refresh, so that the next check follows from the new ones.
    return { next_check: checkAgain((await tokens?.expiries(brand)) ?? []) };
  } catch (error) {
    // The failure that is thrown on is the first one.
    checkAgain((await Promise.try(() => tokens?.expiries(brand)).catch(() => undefined)) ?? []);
    // If the expiries couldn't be read either, the next check is an hour away.
    throw error;
  }
}

/**
 * Ten minutes before the earliest expiry, but at least a minute from now. At 12:00, expiries of
 * 12:45 and 15:00 give 12:35; one of 12:05 would give 11:55 and is raised to 12:01; none gives
 * 13:00. Dates that don't parse are left out.
 */
export function nextTokenCheck(expiries: readonly string[], now: string): string {
  const nowMs = Date.parse(now);
  const times = expiries.map((expiry) => Date.parse(expiry)).filter(Number.isFinite);
  const wanted = times.length > 0 ? Math.min(...times) - TOKEN_REFRESH_LEAD_MS : nowMs + TOKEN_IDLE_INTERVAL_MS;
  return new Date(Math.max(wanted, nowMs + MINUTE_MS)).toISOString();
}

export async function proposeLessons(brand: Brand, { learning }: JobSlots) {
  const { cards = [], filtered = [] } = (await learning?.(brand, brand.clock.now())) ?? {};
  const byReason = [...Map.groupBy(filtered, ({ reason }) => reason)];
  // Two rows filtered for reason `a` and one for `b` give `{ a: 2, b: 1 }`.
  const reasons = Object.fromEntries(byReason.map(([reason, rows]) => [reason, rows.length]));
  return { cards: cards.length, filtered: filtered.length, reasons, work_done: cards.length };
}

export async function consolidateSkills(brand: Brand, { skills }: JobSlots) {
  const proposals = (await skills?.(brand, brand.clock.now()))?.length ?? 0;
  return { proposals, work_done: proposals };
}

/** One store that fails keeps no other from being pruned. */
export async function pruneRawStores(brand: Brand, slots: JobSlots, at: string) {
  // Only a missing value falls back to the default; a 0 is kept.
  const retention_days = slots.rawRetentionDays?.(brand) ?? DEFAULT_RAW_RETENTION_DAYS;
  const failed: string[] = [];
  const prune = async (name: keyof JobSlots["rawStores"]): Promise<number> => {
    try {
      return (await slots.rawStores[name]?.(brand, at, retention_days * DAY_MS)) ?? 0;
    } catch (error) {
      // The error is reported and listed in `failed`, and the store counts as 0, so the job itself
      // still succeeds.
      brand.server.report(`pruning the ${name} of ${brand.id}`, error);
      failed.push(`${name}: ${messageOf(error)}`);
      return 0;
    }
  };
  const [channels, meetings, mail_threads] = [await prune("channels"), await prune("meetings"), await prune("mail")];
  return { retention_days, channels, meetings, mail_threads, failed, work_done: channels + meetings + mail_threads };
}

import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { FileOwner } from "../assembly/server.ts";
import { AUTO_REPLY_CAP_FILE } from "./slots.ts";

export const AUTONOMY_DAILY_SEND_CAP = 20;
const HIGHEST_CAP = 500;

export function normalizeDailyCap(value: unknown): number {
  if (typeof value !== "number" || Number.isNaN(value)) return AUTONOMY_DAILY_SEND_CAP;
  return Math.min(HIGHEST_CAP, Math.max(1, Math.floor(value)));
}

/** How many confident mail replies a brand lets out in a day without a person. */
export function createAutoReplyCapSettings(brand: Pick<FileOwner, "openJsonFile">) {
  const settingOf = (cap: unknown) => ({ version: 1, daily_cap: normalizeDailyCap(cap) });
  const file = brand.openJsonFile(AUTO_REPLY_CAP_FILE, {
    initial: settingOf(AUTONOMY_DAILY_SEND_CAP),
    parse: (json) => settingOf(isRecord(json) && json.version === 1 ? json.daily_cap : undefined),
  });
  return {
    default_cap: AUTONOMY_DAILY_SEND_CAP,
    get: (): number => file.read().daily_cap,
    /** A cap that can't be written is not in force. */
    set(cap: number): number {
      file.write(settingOf(cap));
      return file.read().daily_cap;
    },
  };
}

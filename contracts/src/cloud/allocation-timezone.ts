import { textOf } from "../text/lenient.ts";

const OFFSET = /^(?:UTC|GMT)?\s*([+-])(\d{1,2})(?::?(\d{2}))?$/i;
const MOST_HOURS_EAST = 14;
const MOST_HOURS_WEST = 12;

/** The "Etc" zones have whole hours only. */
const ZONES_OFF_THE_HOUR = new Map([
  ["+3:30", "Asia/Tehran"],
  ["+4:30", "Asia/Kabul"],
  ["+5:30", "Asia/Kolkata"],
  ["+5:45", "Asia/Kathmandu"],
  ["+6:30", "Asia/Yangon"],
  ["+9:30", "Australia/Darwin"],
  ["+10:30", "Australia/Lord_Howe"],
  ["-3:30", "America/St_Johns"],
  ["-9:30", "Pacific/Marquesas"],
]);

/** The zone name for the time-zone setting of a credit allocation, which is a zone name or an offset like "UTC+8". */
export function allocationTimezoneOf(raw: unknown): string | undefined {
  const setting = textOf(raw).trim();
  if (setting === "UTC" || setting === "GMT" || setting.includes("/")) return setting;
  const [, sign, digits, minutes = "00"] = OFFSET.exec(setting) ?? [];
  const hours = Number(digits);
  if (!sign || hours > (sign === "+" ? MOST_HOURS_EAST : MOST_HOURS_WEST)) return undefined;
  if (minutes !== "00") return ZONES_OFF_THE_HOUR.get(`${sign}${hours}:${minutes}`);
  // The "Etc" zones count the other way round: Etc/GMT-8 lies east of Greenwich.
  return hours === 0 ? "UTC" : `Etc/GMT${sign === "+" ? "-" : "+"}${hours}`;
}

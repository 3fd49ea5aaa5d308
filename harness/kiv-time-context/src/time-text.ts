import { Duration } from "@quorvane-ai/kiv-schedule-time/duration";
import { type BrowserTimeZoneContext, renderBrowserTimeZoneContext } from "./browser-time-zone.ts";

export interface TimeSample {
  readonly now: number;
  readonly turn: number;
  readonly step: number;
  /** At a first step the time of the last message, later that of the last sample. */
  readonly previous: number | undefined;
  readonly browser: BrowserTimeZoneContext;
}

export function renderText({ now, turn, step, previous, browser }: TimeSample): string {
  const timestamp = formatTimestamp(now, browser.kind === "resolved" ? browser.timeZone : undefined);
  const baseline = step === 1 ? "model-visible message" : "step context";
  const elapsed = previous === undefined ? "unavailable" : formatDuration(now - previous);
  return [
    `Time sampled while preparing turn ${turn}, step ${step}: ${timestamp}`,
    renderBrowserTimeZoneContext(browser),
    `Elapsed since the preceding ${baseline}: ${elapsed}.`,
  ].join("\n");
}

/** Such as 2025-03-04T17:05:09+08:00[Asia/Shanghai]. Without a zone, in that of the process. */
export function formatTimestamp(now: number, timeZone: string | undefined): string {
  const formatter = createTimestampFormatter(timeZone);
  const parts = new Map(formatter.formatToParts(now).map(({ type, value }) => [type, value]));
  const date = [parts.get("year"), parts.get("month"), parts.get("day")].join("-");
  const time = [parts.get("hour"), parts.get("minute"), parts.get("second")].join(":");
  const offset = parts.get("timeZoneName")?.replace(/^GMT/, "") || "+00:00";
  // A process whose TZ names no zone, such as "CET-1", has an offset and no name.
  const zone: string | undefined = formatter.resolvedOptions().timeZone;
  return `${date}T${time}${offset}[${zone ?? offset}]`;
}

function createTimestampFormatter(timeZone: string | undefined): Intl.DateTimeFormat {
  return new Intl.DateTimeFormat("en-US", {
    timeZone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hourCycle: "h23",
    timeZoneName: "longOffset",
  });
}

/** Such as "1d 2h 5s". A clock that was set back gives "0s". */
export function formatDuration(elapsedMs: number): string {
  const { days, hours, minutes, seconds } = Duration.fromMilliseconds(Math.max(0, elapsedMs)).decompose();
  return [days && `${days}d`, hours && `${hours}h`, minutes && `${minutes}m`, `${seconds}s`].filter(Boolean).join(" ");
}

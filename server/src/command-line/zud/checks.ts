/*
 * Reads the health check's rows leniently into `ZudCheck`s, and finds in their details a running
 * daemon whose protocol is older than the pinned one.
 */
import { recordsOf, textOf } from "@plenvaro/contracts/lenient";

/** A row of the tool's health check. */
export interface ZudCheck {
  name: string;
  ok: boolean;
  status: "ok" | "warn" | "na" | "fail";
  detail: string;
  hint?: string;
}

const STATUSES: readonly string[] = ["fail", "warn", "na", "ok"] satisfies ZudCheck["status"][];

export function toChecks(value: unknown): ZudCheck[] {
  return recordsOf(value).map(({ name, ok: given, status, detail, hint }) => {
    // Only an explicit `false` fails a row; a missing `ok` passes. An unknown status follows it:
    // `ok: false` with status "odd" gives "fail".
    const ok = given !== false;
    return {
      name: textOf(name) || "?",
      ok,
      status: isStatus(status) ? status : ok ? "ok" : "fail",
      detail: textOf(detail),
      ...(typeof hint === "string" && { hint }),
    };
  });
}

/** The protocol of the daemon that is running, when that is older than the pinned one: it has to be restarted. */
export function daemonProtocolBehind(checks: readonly ZudCheck[], pinned: string): string | undefined {
  // Only the form "major.minor" is understood. For a pin such as "1.4.2" nothing is compared and
  // the result is undefined.
  const wanted = versionOf(pinned);
  if (!wanted) return undefined;
  return checks
    .map(({ detail }) => /daemon protocol (\d+\.\d+)/i.exec(detail)?.[1])
    .find((running) => running !== undefined && isOlder(versionOf(running) ?? wanted, wanted));
}

function isStatus(value: unknown): value is ZudCheck["status"] {
  return typeof value === "string" && STATUSES.includes(value);
}

type Version = readonly [major: number, minor: number];

function versionOf(text: string): Version | undefined {
  const [, major, minor] = /^(\d+)\.(\d+)$/.exec(text) ?? [];
  return major === undefined ? undefined : [Number(major), Number(minor)];
}

/**
 * Compared as numbers, part by part: 1.9 is older than 1.10, which a comparison of strings would
 * get wrong.
 */
function isOlder([major, minor]: Version, [otherMajor, otherMinor]: Version): boolean {
  return major < otherMajor || (major === otherMajor && minor < otherMinor);
}

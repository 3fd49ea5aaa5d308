/*
 * Turns an unchecked answer into an `EgressReport`, with defaults for unusable fields.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { EgressReport } from "../port/connect.ts";

/** Nothing for an answer without a list of hosts. */
export function parseEgressReport(answer: unknown, now: string): EgressReport | undefined {
  const { checked_at, proxy, hosts } = recordOf(answer);
  if (!Array.isArray(hosts)) return undefined;
  return {
    checked_at: textOf(checked_at) || now,
    proxy: textOf(proxy),
    hosts: recordsOf(hosts).flatMap(({ host, ok, ms, code }) => {
      // An entry without a text host is dropped. One with `ok: "yes"` and no `ms` is kept as `ok:
      // false, ms: 0`.
      if (typeof host !== "string") return [];
      return [
        { host, ok: ok === true, ms: typeof ms === "number" ? ms : 0, ...(typeof code === "string" && { code }) },
      ];
    }),
  };
}

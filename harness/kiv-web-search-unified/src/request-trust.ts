import type { IncomingHttpHeaders } from "node:http";

const LOOPBACK_HOST = /^(?:localhost|127(?:\.\d{1,3}){3}|\[::1\])(?::\d+)?$/;

type Refusal = "untrusted host" | "cross-site request" | "cross-origin request" | "invalid origin";

/** Whether a request comes from a local page of the same origin, or from no page at all. */
export function checkRequestTrust(headers: IncomingHttpHeaders): "trusted" | Refusal {
  const { host = "", origin, "sec-fetch-site": site } = headers;
  // A foreign name that resolves to this machine would count as the same origin.
  if (!LOOPBACK_HOST.test(host)) return "untrusted host";
  if (site === "same-origin" || site === "none") return "trusted";
  if (origin === undefined) return site === undefined ? "trusted" : "cross-site request";
  const url = URL.parse(origin);
  if (url === null) return "invalid origin";
  return url.host === host ? "trusted" : "cross-origin request";
}

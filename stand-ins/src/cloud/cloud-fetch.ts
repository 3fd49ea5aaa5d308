/*
 * Gives the cloud's app the shape of fetch, so that callers need no server. Requests to its own
 * origin go straight to frame.app; another origin gets 404 and a broken JSON body 400, and both
 * are noted in frame.requests here because they never reach the app.
 */
import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import type { CloudStandIn } from "./cloud.ts";

const { origin } = new URL(CLOUD_STAND_IN_BASE_URL);

/** The cloud without a port: it answers inside the process, and knows no address but its own. */
export function cloudFetchOf({ frame }: Pick<CloudStandIn, "frame">): typeof fetch {
  return async (input, init) => {
    const request = new Request(input, init);
    // Rejects as a real fetch does when the signal is already aborted, before anything is noted.
    request.signal.throwIfAborted();
    if (new URL(request.url).origin !== origin) {
      frame.requests.push(`${request.method} ${request.url}`);
      return refusal(404, "not_found", "演示里没有这一项（demo 不连真云）");
    }
    // Reads a clone, because a body can be read only once and the app still needs it.
    if (request.headers.get("content-type") === "application/json" && !isJson(await request.clone().text())) {
      frame.requests.push(`${request.method} ${request.url}`);
      return refusal(400, "invalid_input", "请求体不是 JSON");
    }
    return frame.app.fetch(request);
  };
}

function isJson(text: string): boolean {
  try {
    // An empty body passes. Parsed JSON is never undefined, so the comparison just turns a
    // successful parse into true.
    return text === "" || JSON.parse(text) !== undefined;
  } catch {
    return false;
  }
}

function refusal(status: number, code: string, message: string): Response {
  return Response.json({ code, message }, { status });
}

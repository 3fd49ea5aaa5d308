import { remoteAssistVerdict, type RouteDeclaration, WS_BEARER_PREFIX, WS_SUBPROTOCOL } from "@plenvaro/api";
import {
  type Admission,
  headersNamed,
  isApiPath,
  isEvasivePath,
  refusal,
  routedPathOf,
  type Visit,
} from "../cloud-channel/index.ts";
import { type MailMode, redactJson, redactLines, redactMailJson, redactText } from "./redaction.ts";

/** No credential among them: the support person has only the session's. */
const PASSED_HEADERS = [
  "accept",
  "accept-language",
  "content-type",
  "idempotency-key",
  "last-event-id",
  "x-assignment",
];

const MAIL_PATH = /^\/v1\/(?:messages|message-rules|mailboxes|outbox|channels)(?:\/|$)/;

/**
 * What a support person may change: how the workstation is set up. Most other writes count as the person's own word,
 * and a mail that is sent, an order to an agent or an autopilot is as good as a decision. So a new route is closed
 * until it is named here.
 */
const OPERABLE_PATHS = [
  // Not a model source itself: with it goes its key, which only the person can put back.
  /^\/v1\/models\/(?!providers\/[^/]+$)/,
  /^\/v1\/(?:reports|notifications)\//,
  /^\/v1\/(?:settings\/run-limits|work\/(?:hours|settings)|inbox\/show|positions\/[^/]+\/tiles)$/,
  /^\/v1\/(?:backup\/export|channels\/poll|messages\/sync|mailboxes\/detect|runs\/[^/]+\/stop)$/,
];

/** Why the path is never open to a support person, whatever route may lie there. */
export function preBlock(method: string, sentPath: string): "path" | "consent" | "login" | undefined {
  if (isEvasivePath(sentPath)) return "path";
  const path = routedPathOf(sentPath);
  if (path === "/v1/telemetry" || path.startsWith("/v1/telemetry/")) return "consent";
  if (path.startsWith("/oauth/")) return "login";
  return isApiPath(path) || isRead(method) ? undefined : "path";
}

/** Why only the person at the workstation may make the request. */
export function reasonAgainst({ method, path }: Visit, declarations: readonly RouteDeclaration[]): string | undefined {
  const isOperable = isRead(method) || OPERABLE_PATHS.some((pattern) => pattern.test(routedPathOf(path)));
  return (
    preBlock(method, path) ?? remoteAssistVerdict(method, path, declarations) ?? (isOperable ? undefined : "decide")
  );
}

function isRead(method: string): boolean {
  return method === "GET" || method === "HEAD";
}

/** The visit goes on under the session's credential, and what comes back is redacted. */
export function termsFor({ path, headers }: Visit, localToken: string): Admission {
  const routedPath = routedPathOf(path);
  const credential: Record<string, string> =
    routedPath === "/v1/ws"
      ? { "sec-websocket-protocol": `${WS_SUBPROTOCOL}, ${WS_BEARER_PREFIX}${localToken}` }
      : { authorization: `Bearer ${localToken}` };
  return {
    headers: { ...headersNamed(headers, PASSED_HEADERS), ...credential },
    // The rest are the workstation's own files.
    answer: (response) =>
      isApiPath(routedPath) ? redacted(response, MAIL_PATH.test(routedPath) ? "mail" : "events") : response,
    message: redactText,
  };
}

async function redacted(response: Response, mode: MailMode): Promise<Response> {
  const { status, body } = response;
  const headers = [...response.headers].filter(([name]) => name !== "set-cookie");
  if (!body) return new Response(null, { status, headers });
  const type = response.headers.get("content-type")?.split(";")[0]?.trim() ?? "";
  const isDownload = response.headers.has("content-disposition");
  if (type === "application/json" && !isDownload) {
    return Response.json(redactMailJson(redactJson(await response.json()), mode), { status, headers });
  }
  if (type.startsWith("text/") && mode !== "mail" && !isDownload) {
    return new Response(redactLines(body as ReadableStream<Uint8Array>), { status, headers });
  }
  await body.cancel();
  return refusal("forbidden", "远程协助看不到文件的内容", { reason: "file" });
}

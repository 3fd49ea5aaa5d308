/*
 * Serves the consent to usage statistics and takes in the workstation's events. Reading the state
 * and sending events ask for a bearer token here, while changing the settings goes through
 * forServerOwner. The port comes from `open`, which is awaited within each request, so building
 * the routes doesn't open it.
 */
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { body, bodyBytes } from "../../gateway/request-body.ts";
import { route, type Route } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

export interface TelemetryView {
  enabled: boolean;
  notice_seen: boolean;
  install_id: string;
  lang?: "zh" | "en";
  /** Whether this server has a host to send to. */
  configured: boolean;
  /** For the workstation's analytics client. Null while it is to stay off. */
  key: string | null;
  replay: boolean;
  ga4: boolean;
}

/**
 * Each field is optional, so a change can name just one of them. `lang` accepts any string of up
 * to 20 characters, though the view's type has only "zh" and "en", so the narrowing belongs behind
 * the port.
 */
const SettingsBody = z.object({
  enabled: z.boolean().optional(),
  notice_seen: z.boolean().optional(),
  lang: z.string().max(20).optional(),
});

export interface TelemetryPort {
  view(): Promise<TelemetryView>;
  update(change: z.output<typeof SettingsBody>): Promise<TelemetryView>;
  ingest(body: Uint8Array, params: URLSearchParams): Promise<{ queued: number }>;
}

const shared = { tag: "settings", humanOnly: "使用统计的同意只能由本人给" };

export function telemetryRoutes(open: () => Promise<TelemetryPort>): Route[] {
  return [
    route(
      {
        ...shared,
        method: "get",
        path: "/v1/telemetry",
        operationId: "getTelemetry",
        summary: "使用统计开着没有，工作台可以报什么",
        auth: "bearer",
        returns: "TelemetryView",
      },
      async (context) => ok(context, await (await open()).view()),
    ),
    forServerOwner(
      {
        ...shared,
        method: "put",
        path: "/v1/telemetry/settings",
        operationId: "setTelemetry",
        summary: "同意或撤回使用统计",
        body: SettingsBody,
        returns: "TelemetryView",
      },
      async (context) => (await open()).update(await body(context, SettingsBody)),
    ),
    route(
      {
        ...shared,
        method: "post",
        path: "/v1/telemetry/ingest",
        operationId: "ingestTelemetry",
        summary: "收下工作台的统计事件；只留白名单里的",
        auth: "bearer",
        params: [{ name: "compression", in: "query", description: "gzip-js：请求体是 gzip" }],
        returns: "{ queued: number }",
      },
      async (context) => {
        // Read as raw bytes and not through a schema, because the body may be gzip. The query goes
        // along to the port, since `compression` is what says so.
        const bytes = new Uint8Array(await bodyBytes(context));
        return ok(context, await (await open()).ingest(bytes, new URL(context.req.url).searchParams));
      },
    ),
  ];
}

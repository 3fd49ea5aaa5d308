import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import { isEventStreamUpgrade, mountEventStream, type GatewayDeps } from "@plenvaro/api";
import { within } from "../endings.ts";
import type { App } from "./routing.ts";

export interface Address {
  host: string;
  port: number;
}

export interface HttpListener {
  /** The one that was bound. */
  port: number;
  /** Where this computer reaches it. */
  url: string;
  /** Accepts nothing new, and cuts off the requests that aren't answered in time. */
  close(graceMs: number): Promise<void>;
}

const IDLE_SWEEP_MS = 50;
/** Longer than proxies and clients keep a connection: one that we end just as a request comes resets that request. */
const KEEP_ALIVE_MS = 75_000;

export async function listen(app: App, deps: GatewayDeps, { host, port }: Address): Promise<HttpListener> {
  // Left to itself the adapter would replace the runtime's `Request` and `Response`, for every library in the process.
  const answer = getRequestListener(app.fetch, { overrideGlobalObjects: false });
  const options = { shouldUpgradeCallback: isEventStreamUpgrade, keepAliveTimeout: KEEP_ALIVE_MS };
  const http = createServer(options, (request, response) => {
    // A connection that was busy when the stop began can still bring a request.
    if (http.listening) void answer(request, response);
    else response.writeHead(503, { connection: "close" }).end();
  });
  await once(http.listen({ host, port }), "listening");
  http.on("error", (error) => deps.report("accepting a connection", error));
  const stream = mountEventStream(http, deps);
  const bound = (http.address() as AddressInfo).port;

  return {
    port: bound,
    url: `http://${host === "::1" ? "[::1]" : "127.0.0.1"}:${bound}`,
    async close(graceMs) {
      const closed = new Promise((resolve) => http.close(resolve));
      // A connection whose request is answered only now would be kept open for the next one.
      const sweep = setInterval(() => http.closeIdleConnections(), IDLE_SWEEP_MS);
      try {
        await within(graceMs, Promise.all([closed, stream.close()]));
      } catch (error) {
        deps.report("requests under way were cut off", error);
        http.closeAllConnections();
      } finally {
        clearInterval(sweep);
      }
    },
  };
}

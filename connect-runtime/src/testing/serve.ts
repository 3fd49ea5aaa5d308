import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import type { Hono } from "hono";
import type { Scope } from "./start-runtime.ts";

/** On a free port of the loopback interface. */
export async function serveApp(scope: Scope, app: Hono): Promise<string> {
  const answer = getRequestListener(app.fetch, { overrideGlobalObjects: false });
  const http = createServer((request, response) => void answer(request, response));
  await once(http.listen(0, "127.0.0.1"), "listening");
  scope.after(() => {
    // Cuts connections that are still open, which could otherwise delay the close.
    http.closeAllConnections();
    http.close();
  });
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
}

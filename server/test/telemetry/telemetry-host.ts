import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { z } from "zod";
import type { Scope } from "../../src/testing/index.ts";

const KEY = "project_0123456789abcdef";
const Event = z.strictObject({
  event: z.string(),
  properties: z.looseObject({ distinct_id: z.string() }),
  timestamp: z.iso.datetime({ offset: true }),
  uuid: z.guid(),
});
const Batch = z.strictObject({ api_key: z.literal(KEY), batch: z.array(Event).min(1).max(100) });

/** Takes only whole batches under its own key. */
export async function startTelemetryHost(scope: Scope) {
  const events: z.output<typeof Event>[] = [];
  const state = { events, requests: [] as string[], isDown: false, config: { key: KEY } as object };
  const server = createServer((request, response) => {
    const line = `${request.method} ${request.url}`;
    state.requests.push(line);
    if (state.isDown) return void response.writeHead(503).end();
    if (line === "GET /config") return void response.end(JSON.stringify(state.config));
    if (line !== "POST /batch") return void response.writeHead(404).end();
    json(request)
      .then((body) => events.push(...Batch.parse(body).batch))
      .then(
        () => response.end("{}"),
        () => response.writeHead(400).end(),
      );
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  scope.after(() => server.close().closeAllConnections());
  return Object.assign(state, { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
}

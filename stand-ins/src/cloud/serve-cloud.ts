import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import { type CloudStandIn, createCloudStandIn } from "./cloud.ts";
import { Refusal } from "./frame.ts";

export interface ServedCloud extends CloudStandIn {
  url: string;
  /** Drops the open WebSockets, as a restart of the cloud does. */
  dropSockets(): void;
  close(): Promise<void>;
}

/** A new stand-in on a port of the loopback interface. */
export async function serveCloud(): Promise<ServedCloud> {
  // The demo has the cloud without a port.
  const { WebSocketServer } = await import("ws");
  const cloud = createCloudStandIn();
  const { frame } = cloud;
  const listener = getRequestListener(frame.app.fetch, { overrideGlobalObjects: false });
  const http = createServer((request, response) => {
    const line = `${request.method} ${request.url}`;
    if (frame.hangUp?.test(line)) response.writeHead = () => response.destroy();
    if (frame.silence?.test(line)) {
      response.writeHead = response.end = () => response;
      response.write = () => true;
    }
    // Bound after the two patches above, so a request that is hung up or silenced stays so even
    // when the timeout pattern matches too. Otherwise the 504 replaces the listener's own status
    // and headers.
    const writeHead = response.writeHead.bind(response);
    if (frame.gatewayTimeout?.test(line)) response.writeHead = () => writeHead(504);
    void listener(request, response);
  });
  const sockets = new WebSocketServer({ noServer: true });

  http.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    const url = new URL(request.url ?? "/", `http://${request.headers.host}`);
    try {
      const door = frame.socketDoors.get(url.pathname);
      if (!door) throw new Refusal(404, "not_found", "没有这个地址");
      sockets.handleUpgrade(
        request,
        socket,
        head,
        door(url, frame.principalOfBearer(request.headers.authorization).workspace_id),
      );
    } catch (error) {
      socket.end(`HTTP/1.1 ${error instanceof Refusal ? error.status : 500} Refused\r\nconnection: close\r\n\r\n`);
    }
  });
  await once(http.listen(0, "127.0.0.1"), "listening");

  const dropSockets = () => sockets.clients.forEach((socket) => socket.terminate());
  return {
    ...cloud,
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}`,
    dropSockets,
    async close() {
      // `http.close` waits for open connections, and `closeAllConnections` does not reach upgraded
      // sockets, so both kinds are ended first.
      dropSockets();
      http.closeAllConnections();
      await new Promise((resolve) => http.close(resolve));
    },
  };
}

/*
 * Makes a throwaway certificate with openssl, starts an HTTPS server with it and puts two CONNECT
 * proxies in front, one reached over plain HTTP and one over TLS. The file server gives files just
 * to requests whose Host is FAR_HOST, and the proxies refuse a tunnel to anything but its port
 * 443. Each server listens on a free loopback port and is closed through the scope.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer as createHttpServer, type Server } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import { connect, type AddressInfo } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { scratchDirectory, type Scope } from "../../src/testing/index.ts";

export const FAR_HOST = "downloads.example";

/**
 * A download host with a certificate of its own, and the one proxy that knows the way to it. A file that is a text is
 * the address to which it has moved.
 */
export async function startFarHost(scope: Scope, files: Record<string, Buffer | string>) {
  const directory = scratchDirectory(scope);
  const making = `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key -out cert -subj /CN=${FAR_HOST}`;
  execFileSync("openssl", [...making.split(" "), "-addext", `subjectAltName=DNS:${FAR_HOST},IP:127.0.0.1`], {
    cwd: directory,
    stdio: "ignore",
  });
  const [key = "", ca = ""] = ["key", "cert"].map((name) => readFileSync(join(directory, name), "utf8"));

  const listen = async (server: Server): Promise<number> => {
    await once(server.listen(0, "127.0.0.1"), "listening");
    scope.after(() => server.close().closeAllConnections());
    return (server.address() as AddressInfo).port;
  };
  const port = await listen(
    createHttpsServer({ key, cert: ca }, ({ url = "", headers }, response) => {
      const file = headers.host === FAR_HOST ? files[url] : undefined;
      if (typeof file === "string") response.writeHead(302, { location: file }).end();
      else response.writeHead(file ? 200 : 404).end(file);
    }),
  );
  const asProxy = (server: Server) =>
    server.on("connect", ({ url }, socket) => {
      if (url !== `${FAR_HOST}:443`) return void socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
      socket.write("HTTP/1.1 200 Connection established\r\n\r\n");
      // The tunnel goes to the local port, so FAR_HOST needs no DNS entry. The empty callback
      // takes the error when either side breaks off early.
      pipeline(socket, connect(port, "127.0.0.1"), socket, () => undefined);
    });
  const proxy = `http://127.0.0.1:${await listen(asProxy(createHttpServer()))}`;
  const secureProxy = `https://127.0.0.1:${await listen(asProxy(createHttpsServer({ key, cert: ca })))}`;
  return { ca, port, proxy, secureProxy };
}

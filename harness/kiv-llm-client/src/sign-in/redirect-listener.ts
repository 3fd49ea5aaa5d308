import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface RedirectListener extends Disposable {
  /** With the port that was taken. */
  readonly redirectUri: string;
  /** The query that the browser brought. It never settles when nobody can listen. */
  readonly arrived: Promise<URLSearchParams>;
}

const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1"]);

/** Waits on this machine for the browser to come back from the sign-in page with `state`. */
export async function listenForRedirect(redirectUri: string, state: string): Promise<RedirectListener> {
  const address = new URL(redirectUri);
  const arrival = Promise.withResolvers<URLSearchParams>();
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? "/", address.origin);
    // Any page in the browser can call this port. Only our own redirect knows the state.
    const isOurs = url?.pathname === address.pathname && url.searchParams.get("state") === state;
    response.writeHead(isOurs ? 200 : 400, { "content-type": "text/plain; charset=utf-8", connection: "close" });
    if (isOurs) response.end("You can close this page now.", () => arrival.resolve(url.searchParams));
    else response.end("This address doesn't belong to the sign-in that is running.");
  });
  const listener = {
    redirectUri,
    arrived: arrival.promise,
    [Symbol.dispose]: () => server.close().closeAllConnections(),
  };
  if (address.protocol !== "http:" || !LOOPBACK_HOSTS.has(address.hostname)) return listener;
  try {
    await once(server.listen(Number(address.port || 80), "127.0.0.1"), "listening");
  } catch {
    // The port is taken, perhaps by another person's sign-in. Pasting the address still works.
    return listener;
  }
  if (address.port !== "0") return listener;
  address.port = String((server.address() as AddressInfo).port);
  return { ...listener, redirectUri: address.href };
}

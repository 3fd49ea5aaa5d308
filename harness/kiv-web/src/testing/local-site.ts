/*
 * Runs a real HTTP server on the loopback interface for tests. A request is first read to its end,
 * then recorded in `visits`, then handed to the handler that `pages` has for its path, or answered
 * with 404. The handler writes the response itself through the visit; its return value is awaited
 * but not used.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

export interface Visit {
  readonly url: URL;
  readonly request: IncomingMessage;
  readonly body: string;
  readonly response: ServerResponse;
  /** The response has ended, or the client has closed the connection. */
  readonly closed: Promise<unknown>;
}

export type Page = (visit: Visit) => unknown;

/** A web site on this machine, with a handler for each path. One that throws answers 400 with its message. */
export class LocalSite implements AsyncDisposable {
  /** A test may change them while the site runs. */
  readonly pages: Map<string, Page>;
  readonly visits: Visit[] = [];
  private readonly http = createServer((request, response) => {
    this.serve(request, response).catch((error: unknown) => {
      // A handler may fail after it has begun to answer. The status can't be changed then, so the
      // connection is cut.
      if (response.headersSent) response.destroy();
      else response.writeHead(400).end(String(error));
    });
  });

  private constructor(pages: Readonly<Record<string, Page>>) {
    this.pages = new Map(Object.entries(pages));
  }

  static async start(pages: Readonly<Record<string, Page>>): Promise<LocalSite> {
    const site = new LocalSite(pages);
    // Port 0 has the system pick a free one, which `origin` can read only once the server listens.
    await once(site.http.listen(0, "127.0.0.1"), "listening");
    return site;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.http.address() as AddressInfo).port}`;
  }

  visitsOf(path: string): Visit[] {
    return this.visits.filter(({ url }) => url.pathname === path);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.http.close();
    // `close` alone would wait for requests still open, such as one whose handler never answers.
    this.http.closeAllConnections();
    await once(this.http, "close");
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const closed = new Promise((resolve) => response.once("close", resolve));
    const url = new URL(request.url ?? "/", this.origin);
    const visit = { url, request, body: await text(request), response, closed };
    // Recorded before the lookup, so visits to a path without a page count too.
    this.visits.push(visit);
    const page = this.pages.get(url.pathname);
    if (page === undefined) response.writeHead(404).end();
    else await page(visit);
  }
}

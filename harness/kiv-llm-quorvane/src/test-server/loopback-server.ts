import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/** A server on this machine that keeps the model calls it gets. */
export abstract class LoopbackServer<Call> implements AsyncDisposable {
  /** The model calls so far, also those that were refused. */
  readonly requests: Call[] = [];
  private readonly waiting = new Set<() => void>();
  private port = 0;
  private readonly http = createServer((request, response) => {
    // What went wrong here shows in the client's failure.
    this.handle(request, response).catch((error: unknown) => response.destroy(error as Error));
  });

  /** It stays readable after the close, as an address at which nobody listens. */
  get origin(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  async listen(): Promise<void> {
    this.http.listen(0, "127.0.0.1");
    await once(this.http, "listening");
    this.port = (this.http.address() as AddressInfo).port;
  }

  async close(): Promise<void> {
    if (!this.http.listening) return;
    this.http.close();
    this.http.closeAllConnections();
    await once(this.http, "close");
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }

  /** Waits until so many model calls have come, and answers the last of them. */
  async received(count: number): Promise<Call> {
    for (;;) {
      const request = this.requests[count - 1];
      if (request !== undefined) return request;
      await new Promise<void>((resolve) => this.waiting.add(resolve));
    }
  }

  protected record(call: Call): void {
    this.requests.push(call);
    for (const wake of this.waiting) wake();
    this.waiting.clear();
  }

  protected abstract handle(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

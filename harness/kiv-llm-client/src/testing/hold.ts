import type { ServerAnswer } from "./script.ts";

/** Keeps an answer back until the test lets it go. */
export class Hold {
  private readonly arrival = Promise.withResolvers<void>();
  private readonly departure = Promise.withResolvers<void>();
  /** Settles when the server has begun to wait. */
  readonly reached = this.arrival.promise;

  release(): void {
    this.departure.resolve();
  }

  /** A script entry: nothing is sent, not even the status, before the release. */
  before(answer: ServerAnswer): () => Promise<ServerAnswer> {
    return async () => {
      await this.wait();
      return answer;
    };
  }

  /** A text whose head streams at once, and whose tail after the release. */
  async *between(head: string, tail: string): AsyncGenerator<string, void, undefined> {
    yield head;
    await this.wait();
    yield tail;
  }

  private wait(): Promise<void> {
    this.arrival.resolve();
    return this.departure.promise;
  }
}

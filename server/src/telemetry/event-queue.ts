import type { IngestEvent } from "./ingest.ts";
import { HOST_TIMEOUT_MS } from "./remote-config.ts";

const BATCH_EVENTS = 100;
/** While the host is out of reach, the oldest events give way. */
const QUEUE_CHARACTERS = 8_000_000;

/** The events that wait for the host, in memory only. */
export class EventQueue {
  private readonly host: string;
  private readonly waiting = new Set<{ json: string }>();
  private characters = 0;
  private sending: Promise<void> | undefined;

  constructor(host: string) {
    this.host = host;
  }

  get isEmpty(): boolean {
    return this.waiting.size === 0;
  }

  add(event: IngestEvent): void {
    const json = JSON.stringify(event);
    this.waiting.add({ json });
    this.characters += json.length;
    for (const oldest of this.waiting) {
      if (this.characters <= QUEUE_CHARACTERS) break;
      this.remove(oldest);
    }
  }

  clear(): void {
    this.waiting.clear();
    this.characters = 0;
  }

  /** Sends batch after batch, until none is left or the host can't take one now. */
  flush(key: string): Promise<void> {
    return (this.sending ??= this.sendAll(key).finally(() => (this.sending = undefined)));
  }

  private async sendAll(key: string): Promise<void> {
    while (!this.isEmpty) {
      const batch = this.waiting.values().take(BATCH_EVENTS).toArray();
      const response = await fetch(`${this.host}/batch`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: `{"api_key":${JSON.stringify(key)},"batch":[${batch.map(({ json }) => json).join(",")}]}`,
        redirect: "error",
        signal: AbortSignal.timeout(HOST_TIMEOUT_MS),
        // Offline: the batch waits for the next beat.
      }).catch(() => undefined);
      await response?.body?.cancel();
      if (!response || response.status >= 500 || response.status === 429) return;
      // What the host has refused it would refuse again.
      for (const entry of batch) this.remove(entry);
    }
  }

  private remove(entry: { json: string }): void {
    if (this.waiting.delete(entry)) this.characters -= entry.json.length;
  }
}

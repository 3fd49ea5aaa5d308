import type { Steering } from "@plenvaro/contracts/runs";

/** The lines that were said to a run and that its runtime hasn't taken yet. */
export class SteerInbox implements Steering {
  private readonly queue: string[] = [];
  private readonly listeners = new Set<() => void>();
  private shut = false;

  get closed(): boolean {
    return this.shut;
  }

  /** False when it comes too late: the line has to wait for the next run. */
  push(text: string): boolean {
    if (this.shut) return false;
    if (text.trim() === "") return true;
    this.queue.push(text);
    // A listener may add or remove listeners.
    for (const listener of Array.from(this.listeners)) listener();
    return true;
  }

  pending(): number {
    return this.queue.length;
  }

  take(): string[] {
    return this.queue.splice(0);
  }

  close(): void {
    this.shut = true;
  }

  onPush(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }
}

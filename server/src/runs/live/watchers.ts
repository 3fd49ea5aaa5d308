import type { Clock } from "@plenvaro/core";

/** A page that shows a run asks for it far more often. */
const WATCHING_MS = 10_000;

/** Who has a matter's live run before their eyes. */
export class Watchers {
  private readonly clock: Clock;
  /** By person: the matter that they looked at last. */
  private readonly looks = new Map<string, { matter_id: string; atMs: number }>();

  constructor(clock: Clock) {
    this.clock = clock;
  }

  noteLook(person_id: string, matter_id: string): void {
    this.looks.set(person_id, { matter_id, atMs: Date.parse(this.clock.now()) });
  }

  isWatching(person_id: string, matter_id: string): boolean {
    const look = this.looks.get(person_id);
    return look?.matter_id === matter_id && Date.parse(this.clock.now()) - look.atMs < WATCHING_MS;
  }
}

import type { Session, SessionId, StoredSessionSnapshot } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { WriteHandle } from "./write-handle.ts";

interface Writer {
  readonly handle: WriteHandle;
  /** The revision to report while the session has no log. */
  readonly revision: string;
}

/** Who writes which session in this process. What live sessions append goes to their writers. */
export class JsonlBackendTracker {
  private readonly root: Context;
  private readonly name: string;
  private readonly writers = new Map<SessionId, Writer>();
  private counter = 0;
  private stops: (() => Promise<void>)[] = [];

  constructor(ctx: Context, name: string) {
    // Writers may outlive the plugin that made them, and need the session events until they close.
    this.root = ctx.root;
    this.name = name;
  }

  adopt(handle: WriteHandle): void {
    if (!handle.materialized) this.counter += 1;
    this.writers.set(handle.id, { handle, revision: `memory:${this.name}:${this.counter}` });
    if (this.writers.size === 1) this.listen();
  }

  releaseHandle({ id }: WriteHandle): void {
    this.writers.delete(id);
    if (this.writers.size > 0) return;
    for (const stop of this.stops.splice(0)) void stop();
  }

  has(id: SessionId): boolean {
    return this.writers.has(id);
  }

  /** The sessions that have no log yet. */
  pending(): StoredSessionSnapshot[] {
    return [...this.writers.values()]
      .filter(({ handle }) => !handle.materialized)
      .map(({ handle: { header }, revision }) => ({ header, revision, formatStatus: "current" }));
  }

  /** Has every writer store what there is. None keeps the others from it. */
  async flushAll(signal?: AbortSignal): Promise<void> {
    const failures: unknown[] = [];
    for (const { handle } of this.writers.values()) {
      signal?.throwIfAborted();
      await handle.flush().catch((error: unknown) => failures.push(error));
    }
    if (failures.length > 0) throw new AggregateError(failures, `${this.name} flush failed`);
  }

  private listen(): void {
    const writerOf = (session: Session): WriteHandle | undefined => this.writers.get(session.id)?.handle;
    this.stops = [
      this.root.on("session/event", (session, event) => writerOf(session)?.follow(session, event)),
      this.root.on("session/flush", (session) => {
        const handle = writerOf(session);
        handle?.follow(session);
        return handle?.flush() ?? false;
      }),
    ];
  }
}

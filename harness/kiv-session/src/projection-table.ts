import type { MessageProjection } from "./message-projection.ts";

/** The projections that sessions are read with. */
export class ProjectionTable {
  private readonly builtIn: readonly MessageProjection[];
  private readonly registered = new Map<string, MessageProjection>();
  private readonly withdrawn = new Set<MessageProjection>();

  constructor(builtIn: readonly MessageProjection[]) {
    this.builtIn = builtIn;
  }

  assertFree(type: string): void {
    if (this.registered.has(type)) throw new Error(`session message projection "${type}" is already registered`);
  }

  add(projection: MessageProjection): () => void {
    this.assertFree(projection.type);
    this.registered.set(projection.type, projection);
    this.withdrawn.delete(projection);
    return () => {
      this.registered.delete(projection.type);
      this.withdrawn.add(projection);
    };
  }

  /**
   * What events of that type do. The built-in projections count also while no plugin has registered them: a session that
   * is opened before its plugin is there must get the same messages, or it would record what its log can't hold.
   */
  find(type: string): MessageProjection | undefined {
    return this.registered.get(type) ?? this.builtIn.find((projection) => projection.type === type);
  }

  assertUsable(projections: ReadonlySet<MessageProjection>): void {
    if (this.withdrawn.size === 0) return;
    for (const projection of projections) {
      if (!this.withdrawn.has(projection)) continue;
      throw new Error(`session message projection "${projection.type}" is gone, and messages of this session need it`);
    }
  }
}

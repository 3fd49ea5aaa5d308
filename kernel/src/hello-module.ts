import type { EventEnvelope, EventInput } from "@plenvaro/contracts";

/** What a module gets from the kernel: a way to append to the journal, and disposal of what it starts. */
export interface ModuleContext {
  /** Gives the event as it was stored. */
  trace(event: Pick<EventInput, "workspace_id" | "type" | "actor" | "payload">): Promise<EventEnvelope>;
  effect(body: () => () => void, label: string): unknown;
}

export interface HelloConfig {
  workspace_id: string;
  greeting: string;
}

/** The greeting in force in each workspace, and the event that records it. */
export const greetings = new Map<string, { greeting: string; event_id: string }>();

/** The smallest module: it says hello, and leaves nothing behind. */
export const helloModule = {
  name: "hello",
  async apply(ctx: ModuleContext, { workspace_id, greeting }: HelloConfig): Promise<void> {
    const actor = { kind: "system", id: "plugin:hello" } as const;
    const event = await ctx.trace({ workspace_id, type: "kernel.hello", actor, payload: { greeting } });
    ctx.effect(() => {
      greetings.set(workspace_id, { greeting, event_id: event.id });
      return () => greetings.delete(workspace_id);
    }, "hello:teardown");
  },
};

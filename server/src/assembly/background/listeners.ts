import { setImmediate as nextTurn } from "node:timers/promises";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import type { Feature, Listener } from "../feature.ts";
import { progressOf, type Progress } from "./progress.ts";
import type { Server } from "../server.ts";

interface Subscription {
  name: string;
  feature: Feature;
  type: string;
  listener: Listener<unknown>;
  progress: Progress;
  /** By brand: the one pass that is working through its events. */
  passes: Map<string, Promise<void>>;
  /** The brands in which a pass has failed, as when the feature didn't install. */
  behind: Set<string>;
}

const PAGE = 100;

/**
 * Hands the events of the log to the features' listeners. Each has a cursor of its own in every brand, which moves
 * after the listener has returned or thrown: a kill repeats an event, and loses none.
 */
export class Listeners {
  private readonly server: Server;
  private readonly subscriptions: Subscription[];
  private unsubscribe: (() => void) | undefined;
  private isStopped = false;

  /** A listener that is new begins at the log's present end. */
  constructor(server: Server, progressStore: Store) {
    this.server = server;
    const end = server.brands.ids().reduce((last, id) => later(last, server.eventLog.lastId(id)), "");
    this.subscriptions = server.features.flatMap((feature) =>
      Object.entries(feature.listeners ?? {}).map(([type, listener]) => {
        const name = `listener ${feature.name}/${type}`;
        const progress = progressOf(progressStore, name, end);
        return { name, feature, type, listener, progress, passes: new Map(), behind: new Set() };
      }),
    );
  }

  start(): void {
    const byType = Map.groupBy(this.subscriptions, ({ type }) => type);
    this.unsubscribe = this.server.eventLog.onAppend(({ type, workspace_id }) => {
      for (const subscription of byType.get(type) ?? []) this.wake(subscription, workspace_id);
    });
    for (const workspace_id of this.server.brands.ids()) {
      for (const subscription of this.subscriptions) this.wake(subscription, workspace_id);
    }
  }

  /** Where a pass has failed, it doesn't have to wait for the next event. */
  retry(): void {
    for (const subscription of this.subscriptions) {
      for (const workspace_id of subscription.behind) this.wake(subscription, workspace_id);
    }
  }

  /** Also waits for the events that listeners append meanwhile. */
  async idle(): Promise<void> {
    const underWay = () => this.subscriptions.flatMap(({ passes }) => [...passes.values()]);
    for (let passes = underWay(); passes.length > 0; passes = underWay()) await Promise.all(passes);
  }

  /** Waits for the events that are being heard. The others keep until the next start. */
  async stop(): Promise<void> {
    this.isStopped = true;
    this.unsubscribe?.();
    await this.idle();
  }

  private wake(subscription: Subscription, workspace_id: string): void {
    if (subscription.passes.has(workspace_id)) return;
    subscription.behind.delete(workspace_id);
    subscription.passes.set(workspace_id, this.pass(subscription, workspace_id));
  }

  private async pass(subscription: Subscription, workspace_id: string): Promise<void> {
    const { name, type, progress } = subscription;
    const { eventLog, report } = this.server;
    try {
      for (;;) {
        // Whoever appended finishes first, and a long backlog leaves room for requests.
        await nextTurn();
        if (this.isStopped) return;
        const since = progress.markIn(workspace_id) || undefined;
        const events = eventLog.readSync({ workspace_id, types: [type], since, limit: PAGE });
        if (events.length === 0) return;
        for (const event of events) {
          if (this.isStopped) return;
          await this.hear(subscription, event);
          progress.advance(workspace_id, event.id);
        }
      }
    } catch (error) {
      subscription.behind.add(workspace_id);
      report(`${name} of ${workspace_id}`, error);
    } finally {
      // In the same turn as the read that found nothing, so no event slips in between.
      subscription.passes.delete(workspace_id);
    }
  }

  /** Throws when the event has to be heard again. */
  private async hear({ name, feature, listener }: Subscription, event: EventEnvelope): Promise<void> {
    const { brands, trace, report } = this.server;
    const brand = brands.forWorkspace(event.workspace_id);
    const module = await brand.use(feature);
    try {
      await trace.run(event.correlation.trace_id, () => listener(module, event));
    } catch (error) {
      // It may have failed only because its module was stopped or closed meanwhile.
      if (this.isStopped || brand.disposal.aborted) throw error;
      report(`${name} on the event ${event.id}`, error);
    }
  }
}

function later(id: string, other = ""): string {
  return other > id ? other : id;
}

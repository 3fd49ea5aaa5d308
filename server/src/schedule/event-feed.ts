import { setImmediate as nextTurn } from "node:timers/promises";
import type { EventEnvelope } from "@plenvaro/contracts";
import { HUMAN_TASK_DONE, type Scheduler, type WorkflowEngine } from "@plenvaro/schedule/scheduling";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { Server } from "../assembly/server.ts";

const PAGE = 100;

/**
 * Hands a brand's events, in order and at least once, to the tasks and workflows that wait for one. Unlike a feature's
 * listeners it needs every type, so it follows a brand only while something there waits: for that time it has a cursor.
 */
export class EventFeed {
  private readonly server: Server;
  private readonly scheduler: Scheduler;
  private readonly workflows: WorkflowEngine;
  /** By brand: the last event that was handed on. */
  private readonly cursors: Map<string, string>;
  private readonly passes = new Map<string, Promise<void>>();
  private unsubscribe: (() => void) | undefined;
  private isStopped = false;

  constructor(server: Server, scheduler: Scheduler, workflows: WorkflowEngine) {
    this.server = server;
    this.scheduler = scheduler;
    this.workflows = workflows;
    this.cursors = scheduler.store.eventCursors();
  }

  /** From the log's present end, unless the brand is followed already. */
  follow(workspace_id: string): void {
    if (!this.cursors.has(workspace_id)) this.move(workspace_id, this.server.eventLog.lastId(workspace_id) ?? "");
  }

  start(): void {
    if (this.isStopped) return;
    this.unsubscribe = this.server.eventLog.onAppend(({ workspace_id }) => this.wake(workspace_id));
    for (const workspace_id of this.cursors.keys()) this.wake(workspace_id);
  }

  async idle(): Promise<void> {
    while (this.passes.size > 0) await Promise.all(this.passes.values());
  }

  stop(): Promise<void> {
    this.isStopped = true;
    this.unsubscribe?.();
    return this.idle();
  }

  private wake(workspace_id: string): void {
    if (!this.cursors.has(workspace_id) || this.passes.has(workspace_id)) return;
    this.passes.set(workspace_id, this.pass(workspace_id));
  }

  private async pass(workspace_id: string): Promise<void> {
    const { eventLog, trace, report } = this.server;
    try {
      for (;;) {
        // Whoever appended finishes first, and a long backlog leaves room for requests.
        await nextTurn();
        const since = this.cursors.get(workspace_id) || undefined;
        const events = eventLog.readSync({ workspace_id, since, limit: PAGE });
        if (events.length === 0) break;
        for (const event of events) {
          if (this.isStopped) return;
          await trace.run(event.correlation.trace_id, () => this.handOn(event));
          this.move(workspace_id, event.id);
        }
      }
      if (!this.scheduler.store.awaitsEvents(workspace_id)) this.move(workspace_id, undefined);
    } catch (error) {
      // The cursor stays, so the brand's next event brings this one again.
      report(`handing the events of ${workspace_id} to its workflows`, error);
    } finally {
      this.passes.delete(workspace_id);
    }
  }

  private async handOn({ workspace_id, type, subject, payload: facts }: EventEnvelope): Promise<void> {
    const event = { workspace_id, type, subject, payload: isJsonObject(facts) ? facts : {} };
    await this.workflows.broadcast(event);
    if (type === "todo.updated" && subject && event.payload.status === "done") {
      await this.workflows.broadcast({ ...event, type: HUMAN_TASK_DONE, payload: { human_task_id: subject.id } });
    }
    await this.scheduler.signal(event);
  }

  private move(workspace_id: string, event_id: string | undefined): void {
    this.scheduler.store.putEventCursor(workspace_id, event_id);
    if (event_id === undefined) this.cursors.delete(workspace_id);
    else this.cursors.set(workspace_id, event_id);
  }
}

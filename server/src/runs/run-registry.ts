/*
 * Tracks a brand's live runs and decides whether words said to a matter reach the running run,
 * wait in the queue or find nothing to answer them. A run enters through startRun and goes through
 * leave when the promise of conductRun resolves. Then leave takes it out of the map, queues the
 * words it left over and starts the next run. That start goes out through the host's Work, so
 * startingNext holds the briefs in the meantime. Stopping, pausing and shutting down share halt,
 * which empties the matter's queue before it aborts the run.
 */
import { ApiError, type LiveRunView } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { splitNextSuggestion } from "@plenvaro/contracts/runs";
import { humanizeToolNames } from "@plenvaro/stand-ins/direct";
import type { RunStart, RunSteer, Steered } from "@plenvaro/work";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { RunManagerPort } from "../work/run-manager-port.ts";
import { conductRun } from "./conduct-run.ts";
import type { RunHost } from "./create-runtime.ts";
import { BriefQueue, briefOf } from "./live/brief-queue.ts";
import { LiveRun, type RunView } from "./live/live-run.ts";
import { RUNTIME_ACTOR, shownText, tellMatter } from "./live/matter-lines.ts";
import { Watchers } from "./live/watchers.ts";
import { openConversation } from "./request/conversation.ts";

const WAIT_MS = 10_000;

/** The live runs of one brand, and the briefs that wait for them. Nothing of it outlasts the process. */
export class RunRegistry implements RunManagerPort {
  readonly watchers: Watchers;
  private readonly host: RunHost;
  /** Oldest first. */
  private readonly runs = new Map<string, LiveRun>();
  private readonly queue = new BriefQueue();
  /** By matter, while its next run is being started: what that run is to answer. */
  private readonly startingNext = new Map<string, RunSteer<Required<Actor>>[]>();
  /**
   * Set by interruptAll and not reset: startRun then refuses, and startNext leaves the queue
   * alone.
   */
  private isClosing = false;

  constructor(host: RunHost) {
    this.host = host;
    this.watchers = new Watchers(host.brand.clock);
  }

  async startRun(start: RunStart<Required<Actor>>): Promise<{ run_id: string }> {
    if (this.isClosing) throw new ApiError("provider_unavailable", "服务正在关闭");
    // A start without a message may come from startNext, whose briefs are then picked up here.
    const said = start.message ? [start.message] : this.waitedFor(start).map(({ message }) => message);
    const conversation = openConversation(this.host.work, start, said, this.queue.messagesOf(start.matter.id));
    const run = new LiveRun(this.host, start, conversation);
    const ended = conductRun(run, start);
    this.runs.set(run.id, run);
    // The callback runs at the earliest after this synchronous stretch, so leave finds the run in
    // the map even if it ends at once.
    void ended.then(() => this.leave(run));
    return { run_id: run.id };
  }

  steerMatter(words: RunSteer<Required<Actor>>): Steered | undefined {
    const run = this.newestOf(words.matter_id);
    // Between leave and the next startRun the matter has no live run, yet its words must still be
    // queued.
    if (!run && !this.startingNext.has(words.matter_id)) return undefined;
    if (run?.steer(words)) return "inserted";
    this.queue.add(words);
    return "queued";
  }

  /** False when the run isn't live. True also when it is still winding down after `waitMs`. */
  async stopRun(run_id: string, reason: string, waitMs = WAIT_MS): Promise<boolean> {
    const run = this.runs.get(run_id);
    if (!run) return false;
    // A run already stopped by the user gets no second status line, but this call still waits for
    // it.
    if (run.stopCause !== "user") tellMatter(run, { kind: "status", text: reason });
    await this.halt(run, "user", waitMs);
    return true;
  }

  /** Stops a run without a word to its matter. Whoever resumes it has taken what they need from `active`. */
  async pauseRun(run_id: string, waitMs = WAIT_MS): Promise<boolean> {
    const run = this.runs.get(run_id);
    if (run) await this.halt(run, "paused", waitMs);
    return run !== undefined;
  }

  /** A run works under an assignment, and ends with it. */
  async stopRevoked(): Promise<void> {
    const { assignments } = this.host.brand.server.roles;
    // An assignment that isn't found counts as not revoked, so its run goes on.
    const revoked = this.active().filter(({ actor }) => assignments.get(actor.assignment_id)?.revoked_at);
    await Promise.all(revoked.map(({ run_id }) => this.stopRun(run_id, "这个岗位已经撤掉了，这次就做到这里。")));
  }

  async interruptAll(): Promise<void> {
    // Set before the halts, or each run that leaves could start the next one during shutdown.
    this.isClosing = true;
    await Promise.all(Array.from(this.runs.values(), (run) => this.halt(run, "shutdown", WAIT_MS)));
  }

  async liveRun(matter_id: string): Promise<LiveRunView | undefined> {
    const run = this.newestOf(matter_id);
    if (!run) return undefined;
    const { run_id, started_at } = run.view;
    // The text is left out of the view when nothing remains after the suggestion is split off.
    const { text } = splitNextSuggestion(humanizeToolNames(await shownText(run, run.partial.said()), []));
    return { run_id, started_at, steps: run.steps.live(), ...(text !== "" && { text }) };
  }

  active(): RunView[] {
    return Array.from(this.runs.values(), ({ view }) => view);
  }

  private newestOf(matter_id: string): LiveRun | undefined {
    // The map keeps insertion order, so the last match is the newest run.
    return [...this.runs.values()].findLast(({ matter }) => matter.id === matter_id);
  }

  private waitedFor({ matter, brief, actor }: RunStart): RunSteer[] {
    const next = this.startingNext.get(matter.id) ?? [];
    // Another start for the same matter can arrive in this window. The briefs go only to the one
    // with the same assignment and the same joined text.
    return next[0]?.actor.assignment_id === actor.assignment_id && briefOf(next) === brief ? next : [];
  }

  /** What was said before a stop doesn't start the matter again. */
  private async halt(run: LiveRun, cause: "user" | "paused" | "shutdown", waitMs: number): Promise<void> {
    this.queue.drop(run.matter.id);
    run.closeSteering();
    run.abort(cause);
    const patience = Promise.withResolvers<void>();
    // The timer is unreferenced, so this wait alone doesn't keep the process alive.
    const timer = setTimeout(patience.resolve, waitMs).unref();
    await Promise.race([run.settled.promise, patience.promise]);
    clearTimeout(timer);
  }

  private async leave(run: LiveRun): Promise<void> {
    this.runs.delete(run.id);
    this.queue.putFirst(run.matter.id, run.closeSteering());
    // Resolved before the next start, so whoever waits in halt doesn't wait for that too.
    run.settled.resolve();
    await this.startNext(run.matter.id);
  }

  /** Through `Work`, so that a brief which waited passes the same checks as a fresh one. */
  private async startNext(matter_id: string): Promise<void> {
    // A failed start drops its briefs, tells the matter and tries the next sender's. Once a run is
    // live, the loop ends.
    while (!this.isClosing && !this.newestOf(matter_id) && !this.startingNext.has(matter_id)) {
      const briefs = this.queue.takeOfNextSender(matter_id);
      if (!briefs[0]) return;
      this.startingNext.set(matter_id, briefs);
      try {
        await this.host.work.run(matter_id, { ...briefs[0].actor, brief: briefOf(briefs) });
      } catch (error) {
        this.tellNotStarted(matter_id, error);
      } finally {
        // Without this the loop condition would stay false after a failure, and the remaining
        // briefs would be stranded.
        this.startingNext.delete(matter_id);
      }
    }
  }

  private tellNotStarted(matter_id: string, error: unknown): void {
    const text = `排队的那句话没能开始做：${messageOf(error)}`;
    try {
      this.host.work.appendEvent(matter_id, { kind: "status", text, actor: RUNTIME_ACTOR });
    } catch (failure) {
      this.host.brand.server.report(`starting the next run of ${matter_id}`, new AggregateError([error, failure]));
    }
  }
}

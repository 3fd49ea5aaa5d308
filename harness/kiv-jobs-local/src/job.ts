import type { Agent } from "@quorvane-ai/kiv-agent";
import {
  type JobEvent,
  type JobFact,
  JobId,
  type JobOutcome,
  type JobOutputSource,
  type JobRead,
  type JobSettleCause,
  type JobSpec,
  type JobView,
  type JobWork,
} from "@quorvane-ai/kiv-jobs";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { type ChunkMarks, OutputRing } from "./output-ring.ts";

/** What a job needs of its registry. */
export interface JobSite {
  readonly retainBytes: number;
  readonly settledRetainBytes: number;
  readonly pumpPollMs: number;
  warn(message: string): void;
  publish(event: JobEvent, owner: Agent | undefined): void;
}

interface SourceCursor {
  readonly source: JobOutputSource;
  offset: number;
  spillPath?: string | undefined;
  hasFailed?: true;
}

/** One job from its start to its settlement, and its output after that. */
export class Job {
  /** Random, because a session outlives the process: an id in its history must not come to mean another job. */
  readonly id = JobId(`job-${randomUUID().slice(0, 8)}`);
  readonly owner: Agent | undefined;
  private readonly site: JobSite;
  private readonly spec: JobSpec;
  private readonly work: JobWork;
  private readonly startedAt = Date.now();
  private readonly ring = new OutputRing();
  private readonly cursors: SourceCursor[];
  private readonly ended = Promise.withResolvers<void>();
  private pump: NodeJS.Timeout | undefined;
  private isRegistered = false;
  private progress: string | undefined;
  private cause: JobSettleCause = "producer";
  private settlement: (JobOutcome & { readonly finishedAt: number }) | undefined;
  private modelCursor = 0;
  private isResultDelivered = false;

  /** Starts the work. Nobody hears of it before `register`. */
  constructor(site: JobSite, spec: JobSpec, owner: Agent | undefined) {
    this.site = site;
    this.spec = spec;
    this.owner = owner;
    this.cursors = (spec.output ?? []).map((source) => ({ source, offset: 0 }));
    this.work = spec.run({
      append: (text, marks = {}) => {
        if (this.settlement) site.warn(`jobs: append to settled job ${this.id} dropped`);
        else this.append(text, marks);
      },
      updateProgress: (line) => this.updateProgress(line),
    });
  }

  get isSettled(): boolean {
    return this.settlement !== undefined;
  }

  /** Never fails. */
  get settled(): Promise<void> {
    return this.ended.promise;
  }

  register(): void {
    this.isRegistered = true;
    this.record((session, fact) => session.append("job/registered", fact));
    this.publish("registered");
    if (this.cursors.length > 0) this.pump = setInterval(() => this.drain(), this.site.pumpPollMs);
    this.drain();
    this.work.done.then(
      (outcome) => this.settle(outcome),
      (error: unknown) => this.settle({ status: "failed", detail: errorChain(error) }),
    );
  }

  view(): JobView {
    const { id, owner, progress, settlement, startedAt, ring } = this;
    const { kind, label, outputLimitBytes } = this.spec;
    const spillPaths = [...new Set(this.cursors.flatMap(({ spillPath }) => spillPath ?? []))];
    return {
      id,
      kind,
      label,
      ...(owner && { owner: owner.id }),
      ...(outputLimitBytes !== undefined && { outputLimitBytes }),
      status: settlement?.status ?? (this.cause === "producer" ? "running" : "stopping"),
      ...(progress !== undefined && { progress }),
      ...(settlement?.detail !== undefined && { detail: settlement.detail }),
      startedAt,
      ...(settlement && { finishedAt: settlement.finishedAt }),
      output: { total: ring.total, earliest: ring.earliest, ...(spillPaths.length > 0 && { spillPaths }) },
    };
  }

  read(): JobRead {
    const page = this.ring.readFrom(this.modelCursor);
    this.modelCursor = this.ring.total;
    if (!this.settlement) return { ...page, job: this.view() };
    const result = this.isResultDelivered ? undefined : this.settlement.result;
    this.isResultDelivered = true;
    this.ring.trim(this.site.settledRetainBytes);
    return { ...page, ...(result !== undefined && { result }), job: this.view() };
  }

  kill(reason: string): void {
    this.work.cancel(reason);
    if (this.cause !== "teardown") this.cause = "kill";
    this.publish("stopping");
  }

  /** Settles with the job, also when its work can't be asked to stop. */
  tearDown(reason: string): Promise<void> {
    if (this.settlement) return this.settled;
    this.cause = "teardown";
    try {
      this.kill(reason);
    } catch (error) {
      const problem = errorChain(error);
      this.site.warn(
        `jobs: cancel of ${this.id} threw during teardown; job record forced failed and work may be orphaned: ${problem}`,
      );
      this.settle({ status: "failed", detail: `cancel threw during teardown; work may be orphaned: ${problem}` });
    }
    return this.settled;
  }

  publish(type: Exclude<JobEvent["type"], "settled">): void {
    if (this.isRegistered) this.site.publish({ type, job: this.view() }, this.owner);
  }

  private settle({ status, detail, result }: JobOutcome): void {
    if (this.settlement) return;
    clearInterval(this.pump);
    this.drain();
    const texts = { ...(detail !== undefined && { detail }), ...(result !== undefined && { result }) };
    const settlement = { status, ...texts, finishedAt: Date.now() };
    this.settlement = settlement;
    this.record((session, fact) => session.append("job/settled", { ...fact, ...settlement }));
    this.site.publish({ type: "settled", job: this.view(), cause: this.cause }, this.owner);
    this.ended.resolve();
  }

  private drain(): void {
    for (const cursor of this.cursors.filter(({ hasFailed }) => !hasFailed)) {
      const { source } = cursor;
      try {
        const { text, nextOffset, lossy, spillPath } = source.read(cursor.offset);
        cursor.offset = nextOffset;
        cursor.spillPath = spillPath;
        this.append(text, { ...(source.channel && { channel: source.channel }), ...(lossy && { gapBefore: true }) });
      } catch (error) {
        cursor.hasFailed = true;
        this.site.warn(`jobs: output source for ${this.id} failed; its stream stops here: ${errorChain(error)}`);
      }
    }
  }

  private append(text: string, marks: ChunkMarks): void {
    if (text === "") return;
    this.ring.append(text, marks);
    this.ring.trim(this.site.retainBytes);
    this.publish("output");
  }

  private updateProgress(line: string): void {
    if (this.settlement) {
      this.site.warn(`jobs: progress update on settled job ${this.id} dropped`);
      return;
    }
    this.progress = line;
    this.publish("progress");
  }

  private record(append: (session: Session, fact: JobFact) => unknown): void {
    const { id: jobId, owner, startedAt } = this;
    const { kind, label, toolCall } = this.spec;
    if (!owner) return;
    try {
      append(owner.session, { jobId, owner: owner.id, kind, label, startedAt, ...(toolCall && { toolCall }) });
    } catch (error) {
      this.site.warn(`jobs: failed to record lifecycle for ${jobId}: ${errorChain(error)}`);
    }
  }
}

import { archive, archiveIdle, unarchive } from "./matters/archiving.ts";
import { promoteAsk, revealQuick } from "./matters/asks.ts";
import * as matters from "./matters/matters.ts";
import { onRunCompleted, run, say, updateSummary } from "./matters/runs.ts";
import { appendEvent, matterView, reviseAttachment, reviseRetrying, timelinePage } from "./matters/timeline.ts";
import type { WorkStore } from "./store/work-store.ts";
import { createWorkContext, type WorkContext, type WorkOptions } from "./work-context.ts";

/**
 * The work of one brand. It keeps the invariants of the store, and asks for nobody's rights: whoever acts for a person
 * checks theirs. Each operation is a function over `WorkContext` in the file of its subject, and one line here.
 */
export class Work {
  readonly store: WorkStore;
  readonly workspace_id: string;
  readonly tz_offset_minutes: number;
  private readonly context: WorkContext;

  readonly createMatter = this.operation(matters.createMatter);
  readonly getMatter = this.operation(matters.getMatter);
  readonly requireMatter = this.operation(matters.requireMatter);
  readonly requireVisibleMatter = this.operation(matters.requireVisibleMatter);
  readonly listMatters = this.operation(matters.listMatters);
  readonly retitle = this.operation(matters.retitle);
  readonly setModel = this.operation(matters.setModel);
  readonly setStatus = this.operation(matters.setStatus);
  readonly pin = this.operation(matters.pin);
  readonly addParticipant = this.operation(matters.addParticipant);

  readonly appendEvent = this.operation(appendEvent);
  readonly timelinePage = this.operation(timelinePage);
  readonly matterView = this.operation(matterView);
  readonly reviseRetrying = this.operation(reviseRetrying);
  readonly reviseAttachment = this.operation(reviseAttachment);

  readonly revealQuick = this.operation(revealQuick);
  readonly promoteAsk = this.operation(promoteAsk);

  readonly run = this.operation(run);
  readonly say = this.operation(say);
  readonly updateSummary = this.operation(updateSummary);
  readonly onRunCompleted = this.operation(onRunCompleted);

  readonly archiveIdle = this.operation(archiveIdle);
  readonly archive = this.operation(archive);
  readonly unarchive = this.operation(unarchive);

  constructor(options: WorkOptions) {
    this.context = createWorkContext(options);
    this.store = this.context.store;
    this.workspace_id = this.context.workspace_id;
    this.tz_offset_minutes = this.context.tz_offset_minutes;
  }

  now(): string {
    return this.context.now();
  }

  private operation<Args extends unknown[], Result>(
    perform: (work: WorkContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => perform(this.context, ...args);
  }
}

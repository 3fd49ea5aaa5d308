/*
 * Tells the agent that owns a background job when the job ends, with the output in the message if
 * it is short. Output read for a notice would not come up in a later read, so `pending` keeps it
 * until the session records the notice or job_output takes it. One setting and a count per agent
 * decide whether a notice may wake an idle agent.
 */
import { type Agent, createNotice } from "@quorvane-ai/kiv-agent";
import type { JobId, JobSettleCause, JobView } from "@quorvane-ai/kiv-jobs";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { fittedNotice, inlineNotice, renderRead, shortLabel } from "./job-texts.ts";

const SOURCE_KIND = "tool-jobs";

interface NoticeSettings {
  readonly inlineBytes: number;
  readonly delivery: "wakeup" | "queue";
  readonly maxWakes?: number | null | undefined;
}

/** Output that was read for a notice, and that the model has not seen yet. */
interface PendingNotice {
  readonly owner: SessionId;
  readonly messageId: UserMessage["id"];
  /**
   * False if the text didn't fit into the notice after all. The entry then waits for takeHeldText
   * or for the job's removal.
   */
  readonly isInline: boolean;
  readonly heldText: string;
}

/** Tells agents that their jobs have ended. */
export class CompletionNotices {
  private readonly ctx: Context;
  private readonly settings: NoticeSettings;
  private readonly pending = new Map<JobId, PendingNotice>();
  private readonly stoppedByModel = new Set<JobId>();
  private readonly wakes = new WeakMap<Agent, number>();

  constructor(ctx: Context, settings: NoticeSettings) {
    this.ctx = ctx;
    this.settings = settings;
    ctx.jobs.events.subscribe({ owners: "scope" }, (event) => {
      if (event.type === "settled") this.announce(event.job, event.cause);
      if (event.type === "removed") this.pending.delete(event.job.id);
    });
    ctx.on("session/event", (session, event) => {
      if (event.type !== "user/message" || event.data.source.kind !== SOURCE_KIND) return;
      // Deleting from a Map while iterating over it is allowed in JavaScript. Once the notice is
      // in the session the model has its text, and keeping the entry would show it twice.
      for (const [id, { owner, messageId, isInline }] of this.pending) {
        if (isInline && owner === session.id && messageId === event.data.id) this.pending.delete(id);
      }
    });
  }

  /** The end of such a job is no news, and wakes nobody. */
  rememberStop(id: JobId): void {
    this.stoppedByModel.add(id);
  }

  /** Gives, once, the output that no notice has carried. A notice that was still going to is withdrawn. */
  takeHeldText(id: JobId): string {
    const notice = this.pending.get(id);
    this.pending.delete(id);
    if (notice?.isInline) this.ctx.agents.get(notice.owner)?.inbox.remove(notice.messageId);
    return notice?.heldText ?? "";
  }

  private announce(job: JobView, cause: JobSettleCause): void {
    // Comes before the early return, so that no id stays in the set for a job that gets no notice.
    const wasStopped = this.stoppedByModel.delete(job.id);
    const owner = job.owner && this.ctx.agents.get(job.owner);
    if (cause === "teardown" || !owner) return;
    const { inlineBytes } = this.settings;
    // Decided from the total before reading, because a read uses the output up. The notice adds a
    // heading: with a limit of 4096, an output of 4090 bytes is read but no longer fits inline,
    // and is then held.
    const isSmall = inlineBytes > 0 && job.output.total <= inlineBytes;
    const heldText = isSmall ? renderRead(this.ctx.jobs.read(job.id, owner.id)) : undefined;
    const inline = heldText === undefined ? undefined : inlineNotice(job, heldText, inlineBytes);
    const summary = `Background job ${job.status}: ${shortLabel(job)}`;
    const message = createNotice(SOURCE_KIND, inline ?? fittedNotice(job), summary);
    // Stored before the message is delivered below, since the session listener looks for the entry
    // when the message is recorded.
    if (heldText) {
      this.pending.set(job.id, { owner: owner.id, messageId: message.id, isInline: inline !== undefined, heldText });
    }
    if (!wasStopped && this.spendWake(owner)) owner.followup(message);
    else owner.inject(message);
  }

  /**
   * Counts a wake only when it grants one. With maxWakes at 2 the third request is refused, with 0
   * the first, and without a value none for this reason.
   */
  private spendWake(owner: Agent): boolean {
    const { delivery, maxWakes } = this.settings;
    const spent = this.wakes.get(owner) ?? 0;
    if (delivery !== "wakeup" || owner.status !== "idle" || spent >= (maxWakes ?? Infinity)) return false;
    this.wakes.set(owner, spent + 1);
    return true;
  }
}

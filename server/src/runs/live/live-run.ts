import { randomBytes } from "node:crypto";
import { newTraceId, type RunTimeLimits } from "@plenvaro/api";
import type { Actor, RecordRef } from "@plenvaro/contracts";
import type { RunRequest, RunTurn, Steering } from "@plenvaro/contracts/runs";
import type { ModelRef } from "@plenvaro/model-gateway";
import type { RoleDefinition } from "@plenvaro/roles";
import type { Matter, RunStart, RunSteer } from "@plenvaro/work";
import { type DraftBasis, NO_BASIS } from "../../cards/index.ts";
import type { RunHost } from "../create-runtime.ts";
import type { RunBlock } from "../ending/blocked-run.ts";
import { resolveRunTimeLimits } from "../limits/time-limits.ts";
import type { WatchdogReason } from "../limits/watchdog.ts";
import { ReplyActionLog } from "../reply-actions/reply-action-log.ts";
import type { Conversation } from "../request/conversation.ts";
import { turnOf } from "../request/matter-history.ts";
import { messageBrief } from "../request/message-brief.ts";
import { logRunEvent } from "../run-log.ts";
import { PartialRunLog } from "./partial-run-log.ts";
import { RunJournal } from "./run-journal.ts";
import { SteerInbox } from "./steer-inbox.ts";
import { StepLog } from "./step-log.ts";

export type StopCause = "user" | "paused" | "shutdown" | WatchdogReason;

/** Enough to start the run again. */
export interface RunView {
  run_id: string;
  matter_id: string;
  actor: Required<Actor>;
  brief: string;
  /** The brief is the server's own, so the timeline may not hold it. */
  isBySystem: boolean;
  started_at: string;
}

/** All that is known of one run while it lives. */
export class LiveRun {
  readonly id = `run_${randomBytes(12).toString("hex")}`;
  readonly host: RunHost;
  readonly view: RunView;
  readonly matter: Matter;
  readonly actor: Required<Actor>;
  readonly role: RoleDefinition;
  readonly conversation: Conversation;
  readonly model: ModelRef;
  /** The matter's, and only for the model that it was chosen with. */
  readonly effort: string | undefined;
  readonly limits: RunTimeLimits;
  readonly trace_id: string;
  readonly steps: StepLog;
  readonly partial = new PartialRunLog();
  readonly journal = new RunJournal({
    append: (type, payload) => logRunEvent(this, type, payload),
    isOffered: (tool) => this.request?.tools.allow.includes(tool) === true,
  });
  readonly replyActions = new ReplyActionLog();
  readonly settled = Promise.withResolvers<void>();

  /** What started the run, and the steering lines that its runtime has taken since. */
  readonly turns: RunTurn[];
  /** The cards that stand on the matter's timeline as this run's. */
  readonly cardIds = new Set<string>();
  /** The tools that have had their one card handed back for its text. */
  readonly retriedTools = new Set<string>();
  /** How often the guard has sent a draft back, by the key of its card. */
  readonly draftsSentBack = new Map<string, number>();
  /** The records that tools have shown in full. */
  readonly seen: RecordRef[] = [];
  /** What tools have answered that is the brand's own word. */
  readonly facts: string[] = [];
  /** The brand's facts that its prompt holds. Every draft is finished against them. */
  basis: DraftBasis = NO_BASIS;
  /** Any other tool has answered, so the model may have read anybody's words. */
  hasReadOutside = false;
  /** The timeline's line about the model step that is being retried. */
  retryLine: { id: string; attempts: number } | undefined;
  block: RunBlock | undefined;
  stopCause: StopCause | undefined;
  /** Nothing until it is made. Its `turns` grow with the steering lines. */
  request: RunRequest | undefined;

  private readonly controller = new AbortController();
  private readonly inbox = new SteerInbox();
  /** Who said the lines of the inbox. */
  private readonly untaken: RunSteer<Required<Actor>>[] = [];

  /** The inbox as the runtime gets it: a line counts as a turn of this run from the moment it is taken. */
  readonly steering: Steering = {
    pending: () => this.inbox.pending(),
    close: () => this.inbox.close(),
    onPush: (listener) => this.inbox.onPush(listener),
    take: () => {
      for (const { actor, brief } of this.untaken.splice(0)) {
        const turn: RunTurn = { by: "person", person_id: actor.person_id, text: brief };
        this.turns.push(turn);
        this.request &&= { ...this.request, turns: [...this.request.turns, turn] };
      }
      return this.inbox.take();
    },
  };

  constructor(host: RunHost, { matter, actor, brief }: RunStart<Required<Actor>>, conversation: Conversation) {
    const { brand, models, limits } = host;
    this.host = host;
    this.matter = matter;
    this.actor = actor;
    this.conversation = conversation;
    this.turns = [...conversation.opening];
    const isBySystem = conversation.opening[0]?.by === "system";
    this.view = { run_id: this.id, matter_id: matter.id, actor, brief, isBySystem, started_at: brand.clock.now() };
    this.role = brand.server.roles.roles.require(actor.role_id);
    const chosen = matter.model ? models.refOf(matter.model) : undefined;
    this.model = chosen ?? models.purposeRef("run") ?? models.defaultRef(actor.person_id);
    this.effort = chosen && matter.model_effort;
    this.limits = resolveRunTimeLimits({ thresholds: this.role.thresholds, settings: limits.get() });
    this.trace_id = brand.server.trace.current() ?? newTraceId();
    this.steps = new StepLog(brand.clock);
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  /** False when the words come too late for this run. */
  steer(words: RunSteer<Required<Actor>>): boolean {
    if (this.inbox.closed) return false;
    const { message } = words;
    const line = message.attachments?.length ? messageBrief(message, []) : (turnOf(message)?.text ?? "");
    // Before the push, whose listeners may take the line at once.
    if (line !== "") this.untaken.push(words);
    return this.inbox.push(line);
  }

  /** Gives what was said to the run and never taken. */
  closeSteering(): RunSteer<Required<Actor>>[] {
    this.inbox.close();
    this.inbox.take();
    return this.untaken.splice(0);
  }

  /** The first cause holds. To a runtime, a pause is a stop by a person. */
  abort(cause: StopCause): void {
    this.stopCause ??= cause;
    this.controller.abort(cause === "paused" ? "user" : cause);
  }
}

/*
 * Plays the people who approve cards. `work` is called again and again: it asks the bus for each
 * person's pending cards, notes when it first saw a card and how long to wait, and on a later
 * call, once that time has passed by the injected clock, has `decideOne` send a verdict to the
 * bus. Nothing runs on a timer, so without further calls a waiting card stays undecided. The bus
 * must be given at construction or by `attach` before the first `work`. Outcomes, including
 * skipped cards, collect in the log.
 */
import type { ApprovalItem, DecisionInput, JsonValue } from "@plenvaro/contracts";
import { plainWordsOf } from "@plenvaro/contracts/lenient";
import type { Clock } from "@plenvaro/core";
import type { ApprovalBusImpl } from "@plenvaro/txn";
import { messageOf } from "@quorvane-ai/kiv-error";
import { StandInError } from "../stand-in-error.ts";
import { type ActorSpec, basePolicyOf, type Random, sampleLatency } from "./actor-spec.ts";
import { DEFAULT_EDIT_FALLBACK, DEFAULT_EDIT_RULES, editPayload, type EditRule, textsIn } from "./edits.ts";

export type ActorBus = Pick<ApprovalBusImpl, "decide" | "queue">;

export interface ActorPoolOptions {
  clock: Clock;
  random: Random;
  bus?: ActorBus;
  editRules?: readonly EditRule[];
  editFallback?: string;
}

/** A card that an approver is thinking about. */
export interface ScheduledDecision {
  /**
   * When `work` first saw the card, which may be later than the card's arrival on the bus.
   */
  queued_at: string;
  latency_ms: number;
}

export interface ActorDecision extends ScheduledDecision {
  person_id: string;
  item_id: string;
  kind: string;
  at: string;
  action: "approve" | "approve_edited" | "reject" | "skipped";
  edited: boolean;
  /** Why it was rejected or skipped. */
  reason?: string;
  /** What the bus said against it. */
  error?: string;
}

export type Verdict =
  | { action: "approve" }
  | { action: "approve_edited"; edited_payload: JsonValue }
  | { action: "reject"; reason: string };

interface Actor {
  spec: ActorSpec;
  /** By card and revision. One that has been dealt with stays, without its entry. */
  schedule: Map<string, ScheduledDecision | undefined>;
}

/** Simulated approvers, who decide the cards of their persons as those would in the workstation. */
export class ActorPool {
  private readonly clock: Clock;
  private readonly random: Random;
  private readonly editRules: readonly EditRule[];
  private readonly editFallback: string;
  private bus: ActorBus | undefined;
  private readonly actors = new Map<string, Actor>();
  private readonly log: ActorDecision[] = [];

  constructor({ clock, random, bus, editRules, editFallback }: ActorPoolOptions) {
    this.clock = clock;
    this.random = random;
    this.bus = bus;
    this.editRules = editRules ?? DEFAULT_EDIT_RULES;
    this.editFallback = editFallback ?? DEFAULT_EDIT_FALLBACK;
  }

  attach(bus: ActorBus): void {
    this.bus = bus;
  }

  /** In place of the person's earlier approver, whose waiting cards are taken up anew. */
  add(spec: ActorSpec): void {
    const { policy } = spec;
    // Written as a negated range so that NaN is refused too: it fails both comparisons.
    if (policy.kind === "edit_pct" && !(policy.pct >= 0 && policy.pct <= 100)) {
      throw new StandInError("invalid_input", "edit_pct 必须在 [0, 100]", { pct: policy.pct });
    }
    this.actors.set(spec.person_id, { spec, schedule: new Map() });
  }

  list(): ActorSpec[] {
    return Array.from(this.actors.values(), ({ spec }) => spec);
  }

  decisions(): ActorDecision[] {
    return [...this.log];
  }

  /** Takes up the cards that have come to the approvers, and decides those that they have thought about long enough. */
  async work(workspace_id: string): Promise<void> {
    const { bus } = this;
    if (!bus) throw new StandInError("conflict", "模拟审批人还没接上审批总线");
    for (const { spec, schedule } of this.actors.values()) {
      for (const item of bus.queue({ workspace_id, person_id: spec.person_id, state: ["pending"] })) {
        const at = this.clock.now();
        // A revised card has a new key, so it gets a wait and a decision of its own.
        const key = `${item.id}/${item.revision}`;
        // Asks `has`, not `get`: a card that was dealt with keeps its key with undefined, and must
        // not be scheduled a second time.
        if (!schedule.has(key)) schedule.set(key, { queued_at: at, latency_ms: this.sampleLatency(spec) });
        const entry = schedule.get(key);
        // With a latency of 0 the card is decided in the call that first sees it. One seen at 1000
        // ms with a latency of 500 is due from 1500 on.
        if (!entry || Date.parse(at) < Date.parse(entry.queued_at) + entry.latency_ms) continue;
        // Marked before the await, so an overlapping call to `work` passes it over. It also means
        // that a refused or skipped card isn't tried again until its revision changes.
        schedule.set(key, undefined);
        this.log.push(await this.decideOne(bus, spec, item, entry, at));
      }
    }
  }

  /** Never throws for what the bus refuses. */
  async decideOne(
    bus: ActorBus,
    spec: ActorSpec,
    item: ApprovalItem,
    { queued_at, latency_ms }: ScheduledDecision,
    at: string,
  ): Promise<ActorDecision> {
    const { person_id } = spec;
    const base = { person_id, item_id: item.id, kind: item.kind, at, queued_at, latency_ms };
    // The decision needs the token of a delivery sent to this very person; another's token won't
    // do.
    const delivery = item.deliveries.find(({ to, status }) => to === person_id && status === "sent");
    if (!delivery) return { ...base, action: "skipped", edited: false, reason: "没有可用的 decision_token" };
    const verdict = this.verdict(spec, item);
    const input: DecisionInput = { decision_token: delivery.decision_token, via: "workstation", ...verdict };
    // Only the bus call is guarded. An error while reaching the verdict goes through to the caller
    // of `work`.
    try {
      await bus.decide(item.id, person_id, input);
    } catch (error) {
      return { ...base, action: "skipped", edited: false, error: messageOf(error) };
    }
    const { action } = verdict;
    return {
      ...base,
      action,
      edited: action === "approve_edited",
      ...(action === "reject" && { reason: verdict.reason }),
    };
  }

  /** What the approver makes of the card. */
  verdict(spec: ActorSpec, item: ApprovalItem): Verdict {
    const policy = basePolicyOf(spec);
    // The approver's own patterns come first, so when several match, theirs is the one named in
    // the reason.
    const patterns = [...(spec.reject_rules ?? []), ...(policy.kind === "reject_rules" ? policy.patterns : [])];
    const texts = [item.title, item.summary, ...textsIn(item.payload)].map(comparable);
    const hit = patterns.find((pattern) => texts.some((text) => text.includes(comparable(pattern))));
    if (hit !== undefined) return { action: "reject", reason: `命中驳回规则：${hit}` };
    // A pct of 25 edits on a draw of 0.1 but not on 0.5, and 0 never edits, as the comparison is
    // strict. Other policies draw no number here, which matters to a seeded sequence.
    const edits = policy.kind === "edit_pct" && this.random() * 100 < policy.pct;
    return edits ? { action: "approve_edited", edited_payload: this.applyEdits(item.payload) } : { action: "approve" };
  }

  applyEdits(payload: JsonValue): JsonValue {
    return editPayload(payload, this.editRules, this.editFallback);
  }

  sampleLatency(spec: ActorSpec): number {
    return sampleLatency(spec, this.random);
  }
}

function comparable(text: string): string {
  return plainWordsOf(text).toLowerCase();
}

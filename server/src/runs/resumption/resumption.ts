import { holdsOwnerRole } from "@plenvaro/api";
import { isApprovedApproval, type ApprovalItem, type EventEnvelope, type JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { ContextItem, RunRequest } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { finalPayload } from "@plenvaro/txn";
import type { MatterEvent } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { addressedToHolder } from "../../schedule/index.ts";
import { work } from "../../work/feature.ts";
import { runs } from "../feature.ts";
import type { RunEnd, RunOpening } from "../run-part.ts";

const HONOURED = "approval.honoured";
const NEWEST_ENTRIES = 200;

export interface Question {
  kind: string;
  title: string;
  summary: string;
  payload: JsonObject;
  /** Asked again in the same matter, a question with the same key stays one card. */
  key: string;
}

/** An approved question. */
export interface Permission {
  card_id: string;
  matter_id: string;
  /** Who approved it. */
  by: string;
  /** The run that asked, and under which assignment. */
  run_id: string | undefined;
  assignment_id: string | undefined;
  /** With the person's edits, so it is outside input. */
  payload: Readonly<Record<string, unknown>>;
}

interface Waiting {
  permission: Permission;
  /** For the matter's timeline. */
  text: string;
  /** For the agent. */
  note: string;
}

/** A permission serves the next run of its matter and ends with it. None outlasts the process: the agent asks again. */
export class Resumption {
  private readonly brand: Brand;
  private readonly waitingByMatter = new Map<string, Waiting[]>();
  private readonly heldByRun = new Map<string, Set<Permission>>();
  private readonly startingMatters = new Set<string>();
  /** Those that the run manager still lists, for a moment after their end. */
  private endedRuns = new Set<string>();

  constructor(brand: Brand) {
    this.brand = brand;
  }

  /** The computer is theirs. */
  isServerOwner(person_id: string): boolean {
    const { server } = this.brand;
    return holdsOwnerRole(server, { person_id, workspace_id: server.startup.workspace_id });
  }

  async ask(request: RunRequest, { key, ...question }: Question): Promise<ApprovalItem> {
    const { id: run_id, matter_id, actor } = request;
    if (matter_id === undefined) throw new Error("这一步要主人点头，只能在一件事里做。");
    const { evidence, routing, ...addressed } = addressedToHolder(this.brand.server.startup.person_id);
    const card = await this.brand.cards.propose({
      ...addressed,
      ...question,
      // A brand's owner need not be the server's.
      routing: { ...routing, escalation: { ...routing.escalation, chain: [] } },
      role_id: actor.role_id,
      subject: { object: { type: "matter", id: matter_id }, matter_id },
      dedupe_key: `${this.brand.id}:${matter_id}:${key}`,
      proposer: { kind: "agent", id: actor.assignment_id, assignment_id: actor.assignment_id },
      evidence: { ...evidence, run_id },
    });
    if (card.state === "blocked") throw new Error("请示的卡没有通过检查，这一步没有做。");
    return card;
  }

  /** What a decision permits, when the server's owner approved a card that fits. Once for each card. */
  permissionOf(decision: EventEnvelope, fits: (card: ApprovalItem) => boolean): Permission | undefined {
    const { cards, events } = this.brand;
    const card = decision.subject && cards.get(decision.subject.id);
    if (!card?.decision || !fits(card) || !isApprovedApproval(card) || !this.isServerOwner(card.decision.by)) return;
    const { id: card_id, subject, proposer } = card;
    const later = events.read({ types: [HONOURED], since: decision.id });
    if (subject.matter_id === undefined || later.some((event) => event.subject?.id === card_id)) return;
    const actor = { kind: "system", id: "resumption" } as const;
    events.append({ type: HONOURED, actor, subject: decision.subject, payload: { approval_id: card_id } });
    const payload = { ...membersOf(card.payload), ...membersOf(finalPayload(card)) };
    return {
      card_id,
      matter_id: subject.matter_id,
      by: card.decision.by,
      run_id: card.evidence.run_id,
      assignment_id: proposer.assignment_id,
      payload,
    };
  }

  /** Runs the matter again: now, or when the run that is live has ended. */
  async resume(permission: Permission, text: string, note = text): Promise<void> {
    const { matter_id } = permission;
    const manager = await this.brand.use(runs);
    this.waitingByMatter.set(matter_id, [...(this.waitingByMatter.get(matter_id) ?? []), { permission, text, note }]);
    const isLive = manager.active().some((run) => run.matter_id === matter_id && !this.endedRuns.has(run.run_id));
    if (!isLive) await this.start(matter_id);
  }

  /** Uses up the first of a run's permissions that fits. */
  take(run_id: string, fits: (payload: Permission["payload"]) => boolean): Permission | undefined {
    const held = this.heldByRun.get(run_id);
    const permission = held?.values().find(({ payload }) => fits(payload));
    if (permission) held?.delete(permission);
    return permission;
  }

  handOver({ run_id, matter }: RunOpening): ContextItem[] {
    const waiting = this.waitingByMatter.get(matter.id);
    if (!waiting) return [];
    this.waitingByMatter.delete(matter.id);
    this.heldByRun.set(run_id, new Set(waiting.map(({ permission }) => permission)));
    return [{ id: "permissions", kind: "app_events", content: waiting.map(({ note }) => note).join("\n") }];
  }

  async afterRun({ request: { id, matter_id }, result }: RunEnd): Promise<void> {
    this.heldByRun.delete(id);
    const listed = (this.brand.peek(runs)?.active() ?? []).map(({ run_id }) => run_id);
    this.endedRuns = this.endedRuns.intersection(new Set(listed)).add(id);
    if (matter_id === undefined) return;
    // What a person has stopped doesn't start again by itself.
    if (result.status === "cancelled") this.waitingByMatter.delete(matter_id);
    else await this.start(matter_id);
  }

  private async start(matter_id: string): Promise<void> {
    const last = this.waitingByMatter.get(matter_id)?.at(-1);
    if (!last || this.startingMatters.has(matter_id)) return;
    this.startingMatters.add(matter_id);
    let isStarted = false;
    try {
      isStarted = await this.runAgain(last);
    } finally {
      this.startingMatters.delete(matter_id);
      if (!isStarted) this.waitingByMatter.delete(matter_id);
    }
  }

  private async runAgain({ permission, text }: Waiting): Promise<boolean> {
    const { matter_id, assignment_id } = permission;
    const { brand } = this;
    const { work: matters } = await brand.use(work);
    const matter = matters.getMatter(matter_id);
    const acting = assignment_id ? brand.server.roles.assignments.get(assignment_id) : brand.anchor()?.assignment;
    if (!matter || matter.status === "closed" || !acting || acting.revoked_at) return false;
    const { timeline } = matters.timelinePage(matter_id, { limit: NEWEST_ENTRIES });
    await matters.run(matter_id, {
      person_id: acting.person_id,
      assignment_id: acting.id,
      brief: firstMessageOf(timeline) ?? matter.title,
      text,
      continuation: { text, resumes: isOrderUnspent(timeline, permission) },
    });
    return true;
  }
}

function firstMessageOf(timeline: readonly MatterEvent[]): string | undefined {
  const first = timeline.find(({ kind }) => kind === "human_message");
  return !first || first.actor.kind === "person" ? first?.text : `来信：\n${EXTERNAL_FENCE.fencePayload(first.text)}`;
}

/**
 * Whether the newest message was answered only by the run that asked, and with no card but the question. After another
 * run or another card, what it ordered may have been done, and must not be done a second time without a person.
 */
function isOrderUnspent(timeline: readonly MatterEvent[], { run_id, card_id }: Permission): boolean {
  const since = timeline.slice(timeline.findLastIndex(({ kind }) => kind === "human_message") + 1);
  return since.every(
    (entry) =>
      (entry.kind !== "run" || entry.run_id === run_id) &&
      (entry.kind !== "card" || entry.approval_item_id === card_id),
  );
}

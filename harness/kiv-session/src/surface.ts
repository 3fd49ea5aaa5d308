import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { ModelMessage } from "@quorvane-ai/kiv-llm";
import { deriveEventMessage, type ProjectedMessages } from "./derive-message.ts";
import { validateSessionEventData } from "./event-members.ts";
import type { SessionEvent } from "./event.ts";
import type { MessageProjection } from "./message-projection.ts";
import { validateSurfaceMetadata } from "./surface-op.ts";
import { assertDeveloperHeader, type EventLookup, planReplacement, type ReplacementPlan } from "./surface-rules.ts";

/** What one event does to the surface. Events that do nothing have no plan. */
export type SurfacePlan =
  | { readonly kind: "append"; readonly seq: SessionSeq }
  | ReplacementPlan
  | {
      readonly kind: "project";
      readonly messages: readonly (readonly [seq: SessionSeq, message: ModelMessage])[];
      readonly projection: MessageProjection;
    };

/** What a reader sees of a live surface. */
export interface Surface {
  /** The events on the surface, in order. The list follows the session: copy it to keep it. */
  readonly nodes: readonly SessionSeq[];
  /** Rises with every replacement. */
  readonly replaceGeneration: number;
  /** Rises whenever the model would see other words for a node that was there before. */
  readonly contentGeneration: number;
  readonly projectedMessages: ProjectedMessages;
  /** The projections that had a part in the messages. */
  readonly projections: ReadonlySet<MessageProjection>;
}

export type ProjectionLookup = (type: string) => MessageProjection | undefined;

/**
 * The surface of one log: the events whose messages the model sees, in order. It follows the log event by event.
 *
 * An event is first planned and then applied, so that nothing has changed when an event is refused in between.
 */
export class SurfaceManager implements Surface {
  replaceGeneration = 0;
  contentGeneration = 0;
  private readonly current: SessionSeq[];
  private readonly projected: Map<SessionSeq, ModelMessage>;
  private readonly used = new Set<MessageProjection>();
  private readonly eventAt: EventLookup;
  private readonly projectionOf: ProjectionLookup;

  constructor(eventAt: EventLookup, projectionOf: ProjectionLookup, start?: SurfaceManager) {
    this.eventAt = eventAt;
    this.projectionOf = projectionOf;
    this.current = [...(start?.current ?? [])];
    this.projected = new Map(start?.projected);
  }

  /** A surface that goes on from here by itself, over a log that may hold more events. */
  branch(eventAt: EventLookup): SurfaceManager {
    return new SurfaceManager(eventAt, this.projectionOf, this);
  }

  get nodes(): readonly SessionSeq[] {
    return this.current;
  }

  get projectedMessages(): ProjectedMessages {
    return this.projected;
  }

  get projections(): ReadonlySet<MessageProjection> {
    return this.used;
  }

  /** Checks an event as the next one of the log. Throws if the log can't take it, and changes nothing. */
  validateNext(event: SessionEvent): SurfacePlan | undefined {
    validateSessionEventData(event, `${event.type} at seq ${event.seq}`);
    return this.planChecked(event);
  }

  /** The same for an event whose data was checked before. */
  planChecked(event: SessionEvent): SurfacePlan | undefined {
    const op = validateSurfaceMetadata(event);
    if (op !== undefined) {
      if (event.type === "developer/message") assertDeveloperHeader(event, this.eventAt);
      if (op === "append") return { kind: "append", seq: event.seq };
      return planReplacement(event, op, this.current, this.eventAt);
    }
    const projection = this.projectionOf(event.type);
    if (projection === undefined) return undefined;
    const messages = projection.project(event, (seq) => this.messageBefore(event, seq));
    return { kind: "project", messages, projection };
  }

  apply(plan: SurfacePlan | undefined): void {
    switch (plan?.kind) {
      case "append":
        this.current.push(plan.seq);
        return;
      case "replace":
        this.current.splice(plan.startIdx, plan.shadowedSeqs.length, plan.seq);
        this.replaceGeneration += 1;
        this.contentGeneration += 1;
        return;
      case "project":
        for (const [seq, message] of plan.messages) this.projected.set(seq, message);
        this.used.add(plan.projection);
        this.contentGeneration += 1;
    }
  }

  private messageBefore(event: SessionEvent, seq: SessionSeq): ModelMessage | null {
    const earlier = seq < event.seq ? this.eventAt(seq) : undefined;
    return earlier === undefined ? null : deriveEventMessage(earlier, this.projected);
  }
}

export interface SurfaceReplacementRecord {
  readonly seq: SessionSeq;
  readonly start: SessionSeq;
  readonly end: SessionSeq;
  readonly shadowedSeqs: readonly SessionSeq[];
}

export interface SurfaceFold {
  readonly nodes: SessionSeq[];
  readonly replacements: SurfaceReplacementRecord[];
  readonly projectedMessages: Map<SessionSeq, ModelMessage>;
}

/** The surface that a whole log ends with. Throws at the first event that doesn't fit. */
export function foldSurface(
  events: readonly SessionEvent[],
  messageProjections: readonly MessageProjection[] = [],
): SurfaceFold {
  const projections = new Map(messageProjections.map((projection) => [projection.type, projection]));
  const surface = new SurfaceManager(
    (seq) => events[seq],
    (type) => projections.get(type),
  );
  const replacements: SurfaceReplacementRecord[] = [];
  for (const [index, event] of events.entries()) {
    assertSeq(event, index);
    const plan = surface.validateNext(event);
    surface.apply(plan);
    if (plan?.kind !== "replace") continue;
    const { seq, start, end, shadowedSeqs } = plan;
    replacements.push({ seq, start, end, shadowedSeqs });
  }
  return { nodes: [...surface.nodes], replacements, projectedMessages: new Map(surface.projectedMessages) };
}

export function assertSeq(event: SessionEvent, index: number): void {
  if (event.seq !== index) throw new Error(`session event at index ${index} carries seq ${event.seq}`);
}

/*
 * Replays a log event by event and refuses one that doesn't fit the state the earlier ones left.
 * That state is the open turn, the calls started, the compactions, the program dispatches and the
 * surface. Each visit checks the event against the state first and applies it to the surface last,
 * so events must come in log order and a walker serves a single log.
 */
import {
  adoptSessionEvent,
  currentSessionMessageProjections,
  isAppendSurfaceEvent,
  isNotStartedResult,
  type SessionEvent,
  SurfaceManager,
} from "@quorvane-ai/kiv-session";
import { SessionFormatError, type StoredEvent } from "@quorvane-ai/kiv-session-format";
import { assertSurfaceSpan, Compactions } from "./compactions.ts";
import { ToolDispatches } from "./tool-dispatches.ts";

/** Walks a log and checks that what begins, goes on and ends in it fits together. */
export class LifecycleWalker {
  private readonly surface: SurfaceManager;
  private readonly compactions = new Compactions();
  private readonly dispatches = new ToolDispatches();
  private readonly startedCalls = new Set<string>();
  /**
   * Finds an event by its position, so the list must hold the whole log, with each seq equal to
   * its index.
   */
  private readonly eventAt: (seq: number) => SessionEvent | undefined;
  private openTurn: number | null = null;

  constructor(events: readonly StoredEvent[]) {
    this.eventAt = (seq) => events[seq] as SessionEvent | undefined;
    this.surface = new SurfaceManager(this.eventAt, (type) =>
      currentSessionMessageProjections.find((projection) => projection.type === type),
    );
  }

  visit(stored: StoredEvent): void {
    const event = adoptSessionEvent(stored);
    this.visitDispatch(stored);
    switch (event.type) {
      case "turn/start":
        this.openTurn = event.data.turn;
        break;
      case "turn/end":
        this.openTurn = null;
        break;
      case "session/end-seed":
        // A compaction left open in the inherited part ends with the seed. The open turn and the
        // started calls carry over.
        this.compactions.forget();
        break;
      case "tool/call":
        this.startedCalls.add(event.data.callId);
        break;
      case "tool/result":
        this.visitResult(event);
        break;
      case "compaction/start":
        this.compactions.start(event.data, this.openTurn);
        break;
      case "compaction/summary":
        this.compactions.summarize(event.data, this.openTurn);
        // The span is compared with the surface as it was before this event, because apply runs
        // after the switch.
        assertSurfaceSpan(event.type, event.data, this.surface.nodes, this.systemHead());
        break;
      case "compaction/prune":
        assertSurfaceSpan(event.type, event.data, this.surface.nodes, this.systemHead());
        break;
      case "compaction/end":
        this.compactions.end(event.data, this.openTurn);
    }
    this.surface.apply(this.surface.planChecked(event));
  }

  private visitDispatch({ type, data }: StoredEvent): void {
    if (type !== "tool/ptc-dispatch-start" && type !== "tool/ptc-dispatch") return;
    if (this.openTurn === null) throw new SessionFormatError("PTC dispatch requires an open turn");
    if (type === "tool/ptc-dispatch-start") this.dispatches.start(data);
    else this.dispatches.settle(data);
  }

  private visitResult(event: Extract<SessionEvent, { type: "tool/result" }>): void {
    // A result passes if its call has started or if it doesn't append to the surface. Any other
    // must be one that says the call didn't start.
    if (!isAppendSurfaceEvent(event) || this.startedCalls.has(event.data.message.toolCallId)) return;
    if (!isNotStartedResult(event)) throw new SessionFormatError("tool/result answers a call that was never started");
  }

  /** The system prompt, when the surface begins with it. */
  private systemHead(): number | undefined {
    // An empty surface has no head, so nothing on it is protected.
    const [head] = this.surface.nodes;
    return head !== undefined && this.eventAt(head)?.type === "system/message" ? head : undefined;
  }
}

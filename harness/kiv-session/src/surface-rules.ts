/*
 * Decides whether a replacement fits the current surface and works out what it does, without
 * changing anything. planReplacement finds the range, gathers the nodes that leave, runs the rules
 * for tool results and for a leading system message, and returns a plan that the surface manager
 * applies afterwards. assertDeveloperHeader stands apart: it checks a developer message against
 * the request header it names. Events are read through a lookup that the caller passes in, and a
 * broken rule throws.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { deepEqualJson, isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { SessionEvent, SessionEventOf, SurfaceReplacement } from "./event.ts";
import { assertSourceEventReferences } from "./surface-op.ts";

export type EventLookup = (seq: SessionSeq) => SessionEvent | undefined;

export interface ReplacementPlan {
  readonly kind: "replace";
  readonly seq: SessionSeq;
  readonly startIdx: number;
  readonly endIdx: number;
  readonly start: SessionSeq;
  readonly end: SessionSeq;
  /** The nodes that leave the surface, in its order. */
  readonly shadowedSeqs: readonly SessionSeq[];
}

/** Checks a replacement against the surface that it changes. */
export function planReplacement(
  event: SessionEvent,
  { startSeq: start, endSeq: end }: SurfaceReplacement,
  nodes: readonly SessionSeq[],
  eventAt: EventLookup,
): ReplacementPlan {
  const { startIdx, endIdx } = replacementRange(nodes, start, end);
  // Both ends of the range belong to it, while slice leaves out its end, hence the + 1. With nodes
  // [0, 3, 5], replacing 3 to 5 gives indexes 1 and 2 and shadows [3, 5].
  const shadowedSeqs = nodes.slice(startIdx, endIdx + 1);
  // Stays undefined when several nodes leave. The two checks below read that as "not a rewrite of
  // one node" and refuse it.
  const shadowed = shadowedSeqs.length === 1 ? eventAt(start) : undefined;
  if (event.type === "tool/result") assertToolResultRewrite(event, shadowed);
  // A range that starts at a leading system message falls under this rule however far it reaches,
  // so a summary can't swallow the prompt along with later nodes.
  if (startIdx === 0 && eventAt(start)?.type === "system/message") assertSystemHeadRewrite(event, shadowed);
  assertSourceEventReferences(event, shadowedSeqs);
  return { kind: "replace", seq: event.seq, startIdx, endIdx, start, end, shadowedSeqs };
}

/**
 * Order is judged by place, not by seq, because a replacement puts a later seq in an earlier
 * place. In [3, 1, 2] the range from 3 to 1 is valid, with indexes 0 and 1.
 */
function replacementRange(nodes: readonly SessionSeq[], start: SessionSeq, end: SessionSeq) {
  const startIdx = nodes.indexOf(start);
  if (startIdx < 0) throw new Error(`surface replace: start seq ${start} not found in surface`);
  const endIdx = nodes.indexOf(end);
  if (endIdx < 0) throw new Error(`surface replace: end seq ${end} not found in surface`);
  if (startIdx > endIdx) {
    throw new Error(
      `surface replace: start seq ${start} (index ${startIdx}) is after end seq ${end} (index ${endIdx})`,
    );
  }
  return { startIdx, endIdx };
}

/** A result may be shortened later. What it answers and how the call ended stay as recorded. */
function assertToolResultRewrite(event: SessionEventOf<"tool/result">, shadowed: SessionEvent | undefined): void {
  if (shadowed === undefined) {
    throw new Error("tool/result surface replacement must rewrite exactly one current node");
  }
  if (shadowed.type !== "tool/result") {
    throw new Error("tool/result surface replacement must target a current tool/result");
  }
  if (!deepEqualJson(withoutContent(event), withoutContent(shadowed))) {
    throw new Error("tool/result surface replacement may change only content");
  }
}

/**
 * Blanks the content in a copy, so that the comparison covers all other data, the message id and
 * error included.
 */
function withoutContent({ data }: SessionEventOf<"tool/result">): JsonValue {
  return { ...data, message: { ...data.message, content: [] } } as unknown as JsonValue;
}

function assertSystemHeadRewrite(event: SessionEvent, shadowed: SessionEvent | undefined): void {
  if (event.type === "system/message" && shadowed !== undefined) return;
  throw new Error(
    "surface replace: node 0 holds the system prompt and may be rewritten only by a system/message over exactly that node",
  );
}

/** A developer message adds tools that an earlier request header declares. */
export function assertDeveloperHeader(event: SessionEventOf<"developer/message">, eventAt: EventLookup): void {
  const { headerSeq, message } = event.data;
  if (headerSeq === undefined) return;
  // A lookup over a whole log would also find later events, so the seq is compared first.
  const declaring = headerSeq < event.seq ? eventAt(headerSeq) : undefined;
  if (declaring?.type !== "request/header") {
    throw new Error("developer/message headerSeq must reference an earlier request/header");
  }
  const declarations = declaring.data.header.tools ?? [];
  for (const block of message.content) {
    if (block.type !== "tool-addition") continue;
    const { toolName } = block;
    // Two names are enough to tell none, one and several matches apart. A tool declared twice is
    // refused, since the name would be ambiguous.
    const [tool, another] = declarations.filter((declaration) => declaration.name === toolName);
    if (tool === undefined || another !== undefined) {
      throw new Error(
        `developer/message tool-addition "${toolName}" must name exactly one tool in headerSeq ${headerSeq}`,
      );
    }
    if (typeof tool.description !== "string" || !isJsonObject(tool.parameters)) {
      throw new Error(
        `developer/message tool-addition "${toolName}" requires a complete tool definition in headerSeq ${headerSeq}`,
      );
    }
    // An explicit false or undefined is refused too. Only a missing member or true passes.
    if ("deferLoading" in tool && tool.deferLoading !== true) {
      throw new Error("developer/message referenced tool deferLoading must be true when present");
    }
  }
}

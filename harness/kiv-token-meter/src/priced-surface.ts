/*
 * Holds the token estimates of a surface as immutable pages of nodes beside a running total.
 * `planSurfaceTokens` works out what an event adds or replaces, and `commitPlan` applies that to
 * the surface it was planned on. Appends touch the last page, while replacements and offloads
 * flatten the pages and build them anew. The total lists the nodes with images or files
 * separately, so that a route can price a surface without walking all of it.
 */
import type { FileReference, ImageBlock, ModelMessage } from "@quorvane-ai/kiv-llm";
import {
  deriveEventMessage,
  type ImageOffloadTarget,
  type SessionEvent,
  type SessionSeq,
} from "@quorvane-ai/kiv-session";
import { estimateMessage, estimateStructuralBlock } from "./estimate.ts";

/** States are never changed. In pages, an append copies one short list and not the whole surface. */
const PAGE_SIZE = 128;

/** What the meter keeps of a surface node, so that it never reads a message twice. */
export interface PricedNode {
  readonly seq: SessionSeq;
  readonly heuristicTokens: number;
  /** The parts of `heuristicTokens` that a route prices in its own way. */
  readonly imageStructuralTokens: number;
  readonly fileStructuralTokens: number;
  readonly images: readonly ImageBlock[];
  readonly files: readonly FileReference[];
}

/** All that is needed to price a whole surface for a route. */
export interface SurfaceTotal {
  readonly heuristicTokens: number;
  /** The few nodes with images or files. */
  readonly withAttachments: readonly PricedNode[];
}

export interface PricedSurface {
  readonly pages: readonly (readonly PricedNode[])[];
  readonly total: SurfaceTotal;
}

/** What one surface event does to the priced surface. */
export interface SurfaceTokenPlan {
  readonly node: PricedNode;
  readonly tokens: number;
  readonly deltaTokens: number;
  /**
   * Both indexes count across the flattened pages, and `endIdx` is included. They fit no other
   * surface than the one the plan was made from.
   */
  readonly target: "append" | { readonly startIdx: number; readonly endIdx: number };
}

export const EMPTY_SURFACE: PricedSurface = { pages: [], total: { heuristicTokens: 0, withAttachments: [] } };

/**
 * An event without a message still yields a node, at 0 tokens, so that a later replacement can
 * find its seq.
 */
export function analyzeNode(seq: SessionSeq, message: ModelMessage | null): PricedNode {
  const images = message?.content.filter((block) => block.type === "image") ?? [];
  const files = message?.content.filter((block) => block.type === "file") ?? [];
  return {
    seq,
    heuristicTokens: message === null ? 0 : estimateMessage(message),
    imageStructuralTokens: sumOf(images, estimateStructuralBlock),
    fileStructuralTokens: sumOf(files, estimateStructuralBlock),
    images,
    files: files.map(({ attachment }) => attachment),
  };
}

export function planSurfaceTokens(surface: PricedSurface, event: SessionEvent): SurfaceTokenPlan {
  const node = analyzeNode(event.seq, deriveEventMessage(event));
  const tokens = node.heuristicTokens;
  if (typeof event.surfaceOp !== "object") return { node, tokens, deltaTokens: tokens, target: "append" };

  const { startSeq, endSeq } = event.surfaceOp;
  const nodes = surface.pages.flat();
  const startIdx = nodes.findIndex(({ seq }) => seq === startSeq);
  const endIdx = nodes.findIndex(({ seq }) => seq === endSeq);
  // A missing end gives -1, which is below any valid start, so the second test catches it as well
  // as a reversed range.
  if (startIdx < 0 || endIdx < startIdx) {
    throw new Error(`token surface: replace at seq ${event.seq} has invalid current range ${startSeq}-${endSeq}`);
  }
  const replaced = sumOf(nodes.slice(startIdx, endIdx + 1), ({ heuristicTokens }) => heuristicTokens);
  // Replacing 160 nodes of 10 tokens with one of 25 gives 25 - 1600 = -1575.
  return { node, tokens, deltaTokens: tokens - replaced, target: { startIdx, endIdx } };
}

export function commitPlan({ pages, total }: PricedSurface, plan: SurfaceTokenPlan): PricedSurface {
  const { node, target } = plan;
  const heuristicTokens = total.heuristicTokens + plan.deltaTokens;
  if (target !== "append") {
    const { startIdx, endIdx } = target;
    // Later nodes shift, so the pages are cut again: 301 nodes less 160 plus 1 make pages of 128
    // and 14.
    return surfaceOf(pages.flat().toSpliced(startIdx, endIdx - startIdx + 1, node), heuristicTokens);
  }
  // A full last page is left alone and a new one begun; otherwise that page alone is copied with
  // the node added.
  const last = pages.at(-1);
  const withAttachments = hasAttachments(node) ? [...total.withAttachments, node] : total.withAttachments;
  return {
    pages: last === undefined || last.length === PAGE_SIZE ? [...pages, [node]] : pages.with(-1, [...last, node]),
    total: { heuristicTokens, withAttachments },
  };
}

/**
 * The indexes count a node's images, not its content blocks. Token estimates stay as they are,
 * because an image is estimated the same offloaded or not; the `offloaded` mark makes the
 * difference once a route prices it.
 */
export function offloadImages({ pages, total }: PricedSurface, targets: readonly ImageOffloadTarget[]): PricedSurface {
  const indexesBySeq = new Map(targets.map(({ seq, imageIndexes }) => [seq, imageIndexes]));
  const nodes = pages.flat().map((node): PricedNode => {
    const indexes = indexesBySeq.get(node.seq);
    if (indexes === undefined) return node;
    return {
      ...node,
      images: node.images.map((image, index) => (indexes.includes(index) ? { ...image, offloaded: true } : image)),
    };
  });
  // The rebuild also renews `withAttachments`, which would otherwise go on holding the nodes
  // without the mark.
  return surfaceOf(nodes, total.heuristicTokens);
}

export function sumOf<Item>(items: readonly Item[], tokensOf: (item: Item) => number): number {
  return items.reduce((sum, item) => sum + tokensOf(item), 0);
}

/**
 * The caller supplies the total, so the nodes aren't summed again.
 */
function surfaceOf(nodes: readonly PricedNode[], heuristicTokens: number): PricedSurface {
  const pages: PricedNode[][] = [];
  for (let start = 0; start < nodes.length; start += PAGE_SIZE) pages.push(nodes.slice(start, start + PAGE_SIZE));
  return { pages, total: { heuristicTokens, withAttachments: nodes.filter(hasAttachments) } };
}

function hasAttachments({ images, files }: PricedNode): boolean {
  return images.length + files.length > 0;
}

/*
 * Keeps the state from which the meter prices a session: the surface, the latest request header
 * and an anchor at the last answer with a counted usage. A header event sets route and tools, an
 * image offload marks images, and a surface event is planned against the current surface and then
 * committed. The anchor is taken after that commit, so it covers the answer too. The state has no
 * client view and names no prices, which are worked out when it is read.
 */
import { type CallConfig, isContentBlock } from "@quorvane-ai/kiv-llm";
import { isSurfaceEvent, type SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import { estimateToolsTokens } from "./estimate.ts";
import {
  commitPlan,
  EMPTY_SURFACE,
  offloadImages,
  planSurfaceTokens,
  type PricedSurface,
  type SurfaceTotal,
} from "./priced-surface.ts";
import { listOf, optional, schemaOf, shape } from "./stored-form.ts";
import { reportedUsage, usagePressure } from "./usage-unit.ts";

/** What a request header means for the price of a request. */
export interface PricedHeader extends Pick<CallConfig, "provider" | "model"> {
  readonly toolsTokens: number;
}

/** The conversation as it stood after the latest answer whose tokens the provider counted. */
interface Anchor {
  readonly reportedTokens: number;
  readonly total: SurfaceTotal;
  /**
   * The header in force at that answer. Subtracting the anchor's estimate under its own route and
   * tools lets a later change of either show up in the total.
   */
  readonly header?: PricedHeader;
}

export interface MeterState {
  readonly surface: PricedSurface;
  readonly header?: PricedHeader;
  readonly anchor?: Anchor;
}

const isText = (value: unknown): boolean => typeof value === "string";
const isNode = shape({
  seq: isCount,
  heuristicTokens: isCount,
  imageStructuralTokens: isCount,
  fileStructuralTokens: isCount,
  images: listOf(isContentBlock),
  files: listOf(isRecord),
});
const isTotal = shape({ heuristicTokens: isCount, withAttachments: listOf(isNode) });
const isHeader = optional(shape({ provider: isText, model: isText, toolsTokens: isCount }));
const isState = shape({
  surface: shape({ pages: listOf(listOf(isNode)), total: isTotal }),
  header: isHeader,
  anchor: optional(shape({ reportedTokens: isCount, total: isTotal, header: isHeader })),
});

export const measurementUnit: ProjectionDefinition<MeterState> = {
  key: "token-measurement",
  stateVersion: 1,
  stateSchema: schemaOf("measurement", isState),
  init: () => ({ surface: EMPTY_SURFACE }),
  apply: foldEvent,
};

function foldEvent(state: MeterState, event: SessionEvent): MeterState {
  if (event.type === "request/header") {
    const { header } = event.data;
    const { provider, model } = header.config;
    return { ...state, header: { provider, model, toolsTokens: estimateToolsTokens(header) } };
  }
  // The anchor keeps its old total with the images not offloaded, so the saving counts as change
  // since the answer.
  if (event.type === "image/offload") return { ...state, surface: offloadImages(state.surface, event.data.targets) };
  if (!isSurfaceEvent(event)) return state;

  const surface = commitPlan(state.surface, planSurfaceTokens(state.surface, event));
  const usage = reportedUsage(event);
  if (usage === undefined) return { ...state, surface };
  const { header } = state;
  // The answer is already part of `surface`, so its output tokens belong to the count: 1000 of
  // request and 70 of output anchor at 1070.
  const reportedTokens = usagePressure(usage) + usage.outputTokens;
  return { ...state, surface, anchor: { reportedTokens, total: surface.total, ...(header && { header }) } };
}

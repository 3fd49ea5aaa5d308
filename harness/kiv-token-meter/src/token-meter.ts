import { fileHandleText, type ImageBlock, type ModelMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionSeq } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import { type Context, Service } from "@quorvane-ai/trellon";
import { contextBreakdownUnit, contextPressureUnit } from "./context-units.ts";
import { BLOCK_OVERHEAD, estimateMessage, estimateStructuralBlock, estimateText } from "./estimate.ts";
import { measurementUnit, type MeterState, type PricedHeader } from "./measurement-unit.ts";
import { type PricedNode, sumOf, type SurfaceTotal } from "./priced-surface.ts";
import { tokenUsageUnit } from "./usage-unit.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    tokenMeter: TokenMeter;
  }
}

/** About what the placeholder of an offloaded image costs, on a route that names no prices. */
const PLACEHOLDER_TOKENS = 64;

export interface MeasuredNode {
  readonly seq: SessionSeq;
  readonly heuristicTokens: number;
  /** The same, with images and files at the prices of the route in use. */
  readonly tokens: number;
}

export interface Measurement {
  /** The surface, in its order. */
  readonly nodes: readonly MeasuredNode[];
  /** What the next request fills: the provider's latest count and the estimated change since, or the estimate alone. */
  readonly totalTokens: number;
  /** The estimate alone, tools included. Beside `totalTokens` it shows how far the estimates are off. */
  readonly estimatedTokens: number;
}

/** Tells how much of the context window a session fills. It follows each log only as far as somebody reads. */
export class TokenMeter extends Service {
  static readonly inject = ["llm", "sessionProjections"];

  /** Set before the service can be reached. */
  declare private states: ProjectionHandle<MeterState>;

  constructor(ctx: Context) {
    super(ctx, "tokenMeter");
  }

  override async [Service.init](): Promise<void> {
    const { sessionProjections } = this.ctx;
    this.states = await sessionProjections.register(measurementUnit);
    await sessionProjections.register(tokenUsageUnit);
    await sessionProjections.register(contextPressureUnit);
    await sessionProjections.register(contextBreakdownUnit);
  }

  measure(session: Session): Measurement {
    const { surface, header } = this.states.stateOf(session);
    const nodes = surface.pages.flat().map((node) => {
      const { seq, heuristicTokens } = node;
      return { seq, heuristicTokens, tokens: heuristicTokens + this.routeSurcharge(node, header) };
    });
    return { nodes, totalTokens: this.totalTokens(session), estimatedTokens: this.estimate(surface.total, header) };
  }

  /** The total of `measure` alone. It doesn't walk the surface, and so may be asked at every step. */
  totalTokens(session: Session): number {
    const { surface, header, anchor } = this.states.stateOf(session);
    const estimate = this.estimate(surface.total, header);
    if (anchor === undefined) return estimate;
    return Math.max(0, anchor.reportedTokens + estimate - this.estimate(anchor.total, anchor.header));
  }

  estimateMessage(message: ModelMessage): number {
    return estimateMessage(message);
  }

  private estimate({ heuristicTokens, withAttachments }: SurfaceTotal, header: PricedHeader | undefined): number {
    const surcharge = sumOf(withAttachments, (node) => this.routeSurcharge(node, header));
    return heuristicTokens + surcharge + (header?.toolsTokens ?? 0);
  }

  /** By how much the route's price of a node's images and files differs from their estimate. */
  private routeSurcharge(node: PricedNode, header: PricedHeader | undefined): number {
    // No route is sent a file: each gets a text that says where it is.
    const files = sumOf(node.files, (file) => BLOCK_OVERHEAD + estimateText(fileHandleText(file, file.name)));
    const images = node.images.length === 0 ? 0 : this.priceImages(node.images, header);
    return files + images - node.fileStructuralTokens - node.imageStructuralTokens;
  }

  private priceImages(images: readonly ImageBlock[], header: PricedHeader | undefined): number {
    const pricing = header && this.ctx.llm.imageRequestPricing(header.provider, header.model);
    if (pricing === undefined) {
      return sumOf(images, (image) => (image.offloaded ? PLACEHOLDER_TOKENS : estimateStructuralBlock(image)));
    }
    return sumOf(pricing.priceImages(images), ({ visualTokens, text }) => visualTokens + estimateText(text));
  }
}

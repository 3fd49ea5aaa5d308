import type { CallOptions } from "./call-options.ts";
import type { ImageBlock, ImageReference } from "./content-block.ts";
import type { ModelInfo } from "./model-info.ts";
import type { RetryPolicy } from "./retry-policy.ts";
import type { StreamChunk } from "./stream-chunk.ts";

/** A route as people see it. */
export interface ProviderInfo {
  readonly id: string;
  readonly name: string;
}

/** The size at which an image is sent. */
export interface ImageRequestTarget {
  readonly width: number;
  readonly height: number;
  readonly maxBytes: number;
}

/** What an image costs in a request: the tokens of the picture, and the text that goes with it or stands for it. */
export interface ImagePrice {
  readonly visualTokens: number;
  readonly text: string;
}

export interface ImageRequestPricing {
  /** One price for each block, in order. */
  priceImages(images: readonly ImageBlock[]): readonly ImagePrice[];
}

/** A call whose route and model are settled. */
export interface PreparedCall {
  readonly model: ModelInfo;
  /** Yields the answer up to its `finish`. A failure is thrown. It ends when the options' signal fires. */
  stream(options: CallOptions): AsyncIterable<StreamChunk>;
}

/** What serves the models of one or more routes. */
export interface ModelAdapter {
  /** Keeps the route as the id, and has a name. */
  providerInfo(provider: string): ProviderInfo;
  /** Absent: the default policy. */
  providerRetryPolicy(provider: string): RetryPolicy | undefined;
  /** Refuses a model that the route doesn't have. */
  prepareCall(provider: string, model: string, signal?: AbortSignal): Promise<PreparedCall>;
  listModels(provider: string): Promise<readonly ModelInfo[]>;
  imageRequestTarget(provider: string, model: string, image: ImageReference): ImageRequestTarget;
  /** Absent: the route has no prices of its own. */
  imageRequestPricing(provider: string, model: string): ImageRequestPricing | undefined;
}

/** The base of adapters that need no more than to know their models and to answer. */
export abstract class LlmAdapter implements ModelAdapter {
  abstract providerInfo(provider: string): ProviderInfo;
  abstract resolveModel(provider: string, model: string, signal?: AbortSignal): Promise<ModelInfo>;
  /** As the stream of a prepared call. */
  abstract stream(options: CallOptions): AsyncIterable<StreamChunk>;

  providerRetryPolicy(_provider: string): RetryPolicy | undefined {
    return undefined;
  }

  async prepareCall(provider: string, model: string, signal?: AbortSignal): Promise<PreparedCall> {
    return {
      model: await this.resolveModel(provider, model, signal),
      stream: (options) => this.stream(options),
    };
  }

  async listModels(_provider: string): Promise<readonly ModelInfo[]> {
    return [];
  }

  /** Images go out as they are stored. */
  imageRequestTarget(_provider: string, _model: string, image: ImageReference): ImageRequestTarget {
    return { width: image.width, height: image.height, maxBytes: image.bytes };
  }

  imageRequestPricing(_provider: string, _model: string): ImageRequestPricing | undefined {
    return undefined;
  }
}

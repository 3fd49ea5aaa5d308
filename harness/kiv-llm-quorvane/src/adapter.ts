import { join } from "node:path";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import {
  type CallOptions,
  errorChain,
  type ImageReference,
  type ImageRequestPricing,
  type ImageRequestTarget,
  LlmError,
  type ModelAdapter,
  type ModelInfo,
  type PreparedCall,
  type ProviderInfo,
  type RetryPolicy,
  type StreamChunk,
} from "@quorvane-ai/kiv-llm";
import { idleWatchdog, timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { CallServices } from "./built-request.ts";
import { refuseListedModel } from "./client-gate.ts";
import type { ConnectionOptions, QuorvaneConnection } from "./connection.ts";
import { QuorvaneFileStore } from "./file-store.ts";
import { quorvaneImageRequestPricing, type ResolveImageAccess } from "./image-pricing.ts";
import { resolveRequestImageTarget } from "./image-target.ts";
import { messagesCall } from "./messages-call.ts";
import { catalogueModel, modelInfo } from "./model-info.ts";

/** One way to the model API: with an API key, or with an account. */
export interface QuorvaneRoute {
  /** How people see it. */
  readonly name: string;
  /** What is known without waiting. */
  latest(): ConnectionOptions;
  /** A snapshot for one call. Fails when there is no credential or no address. */
  connect(signal?: AbortSignal): Promise<QuorvaneConnection>;
}

const IDLE = "MESSAGES_IDLE";
const NOT_SET_UP = new Set(["MISSING_CREDENTIAL", "MISSING_ADDRESS", "ACCOUNT_SIGN_IN_REQUIRED"]);

/** Serves the models of the Quorvane model API. It keeps nothing between calls. */
export class QuorvaneAdapter implements ModelAdapter {
  private readonly ctx: Context;
  private readonly route: QuorvaneRoute;
  private readonly files: QuorvaneFileStore;

  /** `uploadIndex` is the file that remembers uploaded images. */
  constructor(ctx: Context, route: QuorvaneRoute, uploadIndex = join(resolveKivHome(), "quorvane-uploads.json")) {
    this.ctx = ctx;
    this.route = route;
    this.files = new QuorvaneFileStore(uploadIndex, (message) => ctx.logger.warn("%s", message));
  }

  providerInfo(provider: string): ProviderInfo {
    return { id: provider, name: this.route.name };
  }

  providerRetryPolicy(_provider: string): RetryPolicy {
    return this.route.latest().retryPolicy;
  }

  async prepareCall(provider: string, model: string, signal?: AbortSignal): Promise<PreparedCall> {
    const connection = await this.route.connect(signal);
    refuseListedModel(model, connection.refusals?.get(model));
    return {
      model: modelInfo(connection, provider, model),
      stream: (options) => this.generate(options, connection),
    };
  }

  /** Without a credential or an address no model can be called: there is nothing to choose from. */
  async listModels(provider: string): Promise<readonly ModelInfo[]> {
    try {
      const connection = await this.route.connect();
      return connection.models.map(({ id }) => modelInfo(connection, provider, id));
    } catch (error) {
      if (error instanceof LlmError && NOT_SET_UP.has(error.code)) return [];
      throw error;
    }
  }

  imageRequestTarget(_provider: string, model: string, image: ImageReference): ImageRequestTarget {
    return resolveRequestImageTarget(catalogueModel(this.route.latest(), model) ?? {}, image);
  }

  imageRequestPricing(_provider: string, model: string): ImageRequestPricing {
    return quorvaneImageRequestPricing(this.route.latest(), model, this.imageAccess);
  }

  /** Runs one call. The connection to the provider ends with it, however it ends. */
  async *generate(options: CallOptions, connection: QuorvaneConnection): AsyncGenerator<StreamChunk, void, undefined> {
    const consumer = new AbortController();
    const callers = options.signal === undefined ? [] : [options.signal];
    using watchdog = idleWatchdog(AbortSignal.any([consumer.signal, ...callers]), connection.streamIdleTimeoutMs, IDLE);
    const { signal } = watchdog;
    const answer = messagesCall(options, connection, this.services(), signal, () => watchdog.pulse());
    try {
      for (;;) {
        const next = await waitFor(answer.next(), signal);
        if (next.done === true) return;
        for (const chunk of next.value) {
          yield chunk;
          if (chunk.type === "finish") return;
        }
      }
    } catch (error) {
      throw callFailure(error, signal, options.signal, connection.baseURL);
    } finally {
      consumer.abort();
      // It may still be waiting for something that ignores the signal. Nobody needs to wait for that.
      answer.return().catch(() => undefined);
    }
  }

  private services(): CallServices {
    const { ctx, files, imageAccess } = this;
    const extensions = ctx.get("quorvaneLlmApiExtensions");
    return {
      attachments: ctx.get("attachments"),
      imageAccess,
      files,
      prepareExtension: (body, options) => extensions?.prepare(body, options) ?? { fields: {} },
      debug: (message) => ctx.logger.debug("%s", message),
      warn: (message) => ctx.logger.warn("%s", message),
    };
  }

  private readonly imageAccess: ResolveImageAccess = (image) => {
    const readonlyPath = this.ctx.get("attachments")?.imagePath(image);
    return readonlyPath === undefined ? undefined : { readonlyPath };
  };
}

/** What ended a call, when several things happened at once: the first that applies. */
function callFailure(cause: unknown, signal: AbortSignal, caller: AbortSignal | undefined, baseURL: string): LlmError {
  if (timeoutOf(signal, IDLE) !== undefined) {
    return new LlmError("Quorvane Messages stream idle timeout", "TIMEOUT", { cause });
  }
  if (caller?.aborted === true) return new LlmError("Quorvane Messages request aborted", "ABORTED", { cause });
  if (cause instanceof LlmError) return cause;
  // An image that can't be read, for instance: no other attempt would change that.
  if (cause instanceof HarnessError) return new LlmError(cause.message, cause.code, { cause });
  const problem = `Quorvane Messages transport failed: ${errorChain(cause)}`;
  return new LlmError(`${problem}; check the network and the address ${baseURL}`, "TRANSPORT", { cause });
}

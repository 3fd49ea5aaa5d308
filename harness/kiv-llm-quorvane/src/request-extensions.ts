/*
 * Merges the members that an extension adds into the body of a request and turns the result into
 * text. A failed preparation or a name that is already taken stops the request; additions that
 * can't be serialized, or a failed acknowledgement, are only reported through a callback. The
 * caller sends `payload` first and calls `accept` afterwards.
 */
import { type CallOptions, errorChain, LlmError } from "@quorvane-ai/kiv-llm";
import { wellFormedJson } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";

/** What extensions add to a request. */
export interface RequestExtension {
  /** Further members of the request. */
  readonly fields: Readonly<Record<string, unknown>>;
  /** Called once the provider has accepted the request. */
  accept?(): Promise<void> | void;
}

export type PrepareExtension = (body: JsonObject, options: CallOptions) => RequestExtension | Promise<RequestExtension>;

export interface ExtendedRequest {
  /** The text of the request. */
  readonly payload: string;
  /** Never fails. */
  accept(): Promise<void>;
}

/** `onOmitted` is called for fields that can't be sent, `onUnaccepted` for an acknowledgement that failed. */
export async function prepareRequestExtensions(
  body: JsonObject,
  options: CallOptions,
  prepare: PrepareExtension,
  onOmitted: (fields: readonly string[], error: unknown) => void,
  onUnaccepted: (error: unknown) => void,
): Promise<ExtendedRequest> {
  const extension = await prepared(body, options, prepare);
  const names = Object.keys(extension.fields);
  // The name alone decides, even if both values are equal, so an extension can't replace `model`
  // or `messages`.
  const taken = names.find((name) => Object.hasOwn(body, name));
  if (taken !== undefined) {
    const message = `Quorvane request extension field "${taken}" collides with the base request`;
    throw new LlmError(message, "REQUEST_EXTENSION");
  }
  try {
    const payload = wellFormedJson({ ...body, ...extension.fields });
    return { payload, accept: async () => acknowledge(extension, onUnaccepted) };
  } catch (error) {
    // One bad value costs the extension all its fields. As none of them is sent, `accept` then
    // does nothing.
    onOmitted(names, error);
    return { payload: wellFormedJson(body), accept: async () => undefined };
  }
}

async function prepared(body: JsonObject, options: CallOptions, prepare: PrepareExtension): Promise<RequestExtension> {
  try {
    // Without `await`, a rejected promise would leave this function past the `catch`.
    return await prepare(body, options);
  } catch (cause) {
    const message = `Quorvane request extension preparation failed: ${errorChain(cause)}`;
    throw new LlmError(message, "REQUEST_EXTENSION", { cause });
  }
}

async function acknowledge(extension: RequestExtension, onUnaccepted: (error: unknown) => void): Promise<void> {
  try {
    await extension.accept?.();
  } catch (error) {
    onUnaccepted(error);
  }
}

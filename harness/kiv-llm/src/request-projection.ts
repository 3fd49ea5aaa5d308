import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import type { CallOptions } from "./call-options.ts";
import { projectFilesToText, type ResolveFilePath } from "./file-handle.ts";
import { projectImagesForTextModel } from "./image-text.ts";
import { isModelSource, type ModelMessage } from "./message.ts";
import type { ModelInfo } from "./model-info.ts";
import { projectToolChanges } from "./tool-history.ts";

/** The request in a form that the model can take. */
export function projectRequest(options: CallOptions, info: ModelInfo, resolvePath: ResolveFilePath): CallOptions {
  const seesImages = info.inputModalities?.includes("image") ?? true;
  const files = projectFilesToText(options.messages, resolvePath);
  const messages = seesImages ? files : projectImagesForTextModel(files);
  const projected = messages === options.messages ? options : { ...options, messages };
  return keepFrozen(options, projectToolChanges(projected, info.toolUpdate));
}

/**
 * The request without replay state that another adapter wrote: such state is private to its adapter, and may hold what
 * its provider signed. `isOwn` tells whether a route is the adapter's.
 */
export function withoutForeignReplayState(options: CallOptions, isOwn: (provider: string) => boolean): CallOptions {
  const messages = options.messages.map((message) => withOwnReplayState(message, isOwn));
  if (messages.every((message, position) => message === options.messages[position])) return options;
  return keepFrozen(options, { ...options, messages });
}

function withOwnReplayState(message: ModelMessage, isOwn: (provider: string) => boolean): ModelMessage {
  const { source } = message;
  if (message.role !== "assistant" || !isModelSource(source) || source.replayState === undefined) return message;
  const { provider, model } = source;
  if (isOwn(provider)) return message;
  return Object.freeze({ ...message, source: Object.freeze({ kind: "model", provider, model }) });
}

/** A frozen request stays frozen when it is changed. */
function keepFrozen(options: CallOptions, changed: CallOptions): CallOptions {
  return changed !== options && Object.isFrozen(options) ? deepFreeze(changed) : changed;
}

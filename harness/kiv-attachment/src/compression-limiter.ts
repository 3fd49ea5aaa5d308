import { ConcurrencyLimiter } from "@quorvane-ai/kiv-util-values";
import { writeFailure } from "./attachment-error.ts";

/** Lets so many images be compressed at once. A task that fails is a failed write. */
export class CompressionLimiter extends ConcurrencyLimiter {
  /** A task whose signal has fired by its turn isn't run any more. */
  override async run<T>(task: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    try {
      return await super.run(() => {
        signal?.throwIfAborted();
        return task();
      });
    } catch (error) {
      throw signal?.aborted ? error : writeFailure(error);
    }
  }
}

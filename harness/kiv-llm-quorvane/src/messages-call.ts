import { type CallOptions, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { answerChunks } from "./answer-chunks.ts";
import { type BuiltRequest, buildRequest, type CallServices } from "./built-request.ts";
import { FILE_EXPIRY } from "./api-terms.ts";
import type { QuorvaneConnection } from "./connection.ts";
import { sanitizerFor } from "./error-detail.ts";
import {
  detailNamesFileId,
  normalizedImageDiagnostic,
  providerRejectedFileId,
  type SentFile,
} from "./file-rejection.ts";
import { sendMessages } from "./messages-request.ts";
import { ProviderRefusal } from "./provider-error.ts";

const REJECTED_IMAGE =
  /\bimage\b.*\b(?:process|decode|read|invalid|unsupported|corrupt|format)|\b(?:process|decode|read|invalid|unsupported|corrupt)\w*\b.*\bimage\b/is;

/** Sends one request and reads its answer, as many chunks at a time as have arrived. */
export async function* messagesCall(
  options: CallOptions,
  connection: QuorvaneConnection,
  services: CallServices,
  signal: AbortSignal,
  activity: () => void,
): AsyncGenerator<Iterable<StreamChunk>, void, undefined> {
  const body = await accepted(options, connection, services, signal, activity);
  activity();
  yield* answerChunks(body, options.model, sanitizerFor(connection.credential), activity);
}

/**
 * The answer's stream. Each file of the request that the provider has lost is uploaded again, once. It may name them one
 * at a time.
 */
async function accepted(
  options: CallOptions,
  connection: QuorvaneConnection,
  services: CallServices,
  signal: AbortSignal,
  activity: () => void,
): Promise<ReadableStream<Uint8Array>> {
  const replaced = new Set<string>();
  for (;;) {
    const request = await buildRequest(options, connection, services, signal, activity);
    try {
      const body = await sendMessages(connection, request.payload, signal);
      void request.accept();
      return body;
    } catch (error) {
      if (!(error instanceof ProviderRefusal) || request.files.length === 0) throw error;
      const lost = lostFiles(request, error.detail).filter(({ version }) => !replaced.has(version.variantId));
      if (lost.length === 0) throw withImageDiagnostic(error, request);
      for (const { fileId, version } of lost) {
        replaced.add(version.variantId);
        await services.files.release(version, connection, FILE_EXPIRY, signal, fileId);
      }
    }
  }
}

/** When a provider misses a file and doesn't say which, it may be any of them. */
function lostFiles({ files }: BuiltRequest, detail: string): readonly SentFile[] {
  if (!providerRejectedFileId(detail)) return [];
  const named = files.filter(({ fileId }) => detailNamesFileId(detail, fileId));
  return named.length > 0 ? named : files;
}

function withImageDiagnostic(refusal: ProviderRefusal, { files }: BuiltRequest): LlmError {
  if (refusal.code !== "INVALID_REQUEST" || !REJECTED_IMAGE.test(refusal.detail)) return refusal;
  const message = normalizedImageDiagnostic(files, refusal.providerMessage, refusal.detail);
  return new LlmError(message, refusal.code, { ...refusal.failure, cause: refusal });
}

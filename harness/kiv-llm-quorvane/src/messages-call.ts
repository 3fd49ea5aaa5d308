import { type CallOptions, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { answerChunks } from "./answer-chunks.ts";
import { type BuiltRequest, buildRequest, type CallServices, FILE_EXPIRY } from "./built-request.ts";
import type { QuorvaneConnection } from "./connection.ts";
import { detailNamesFileId, normalizedImageDiagnostic, providerRejectedFileId } from "./file-rejection.ts";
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
  yield* answerChunks(body, options.model, activity);
}

/** The answer's stream. When the provider has lost a file of the request, the file is uploaded again, once. */
async function accepted(
  options: CallOptions,
  connection: QuorvaneConnection,
  services: CallServices,
  signal: AbortSignal,
  activity: () => void,
): Promise<ReadableStream<Uint8Array>> {
  for (let isRetry = false; ; isRetry = true) {
    const request = await buildRequest(options, connection, services, signal, activity);
    try {
      const body = await sendMessages(connection, request.payload, signal);
      void request.accept();
      return body;
    } catch (error) {
      if (!(error instanceof ProviderRefusal) || request.files.length === 0) throw error;
      if (isRetry || !providerRejectedFileId(error.detail)) throw withImageDiagnostic(error, request);
      await releaseLost(request, error.detail, connection, services, signal);
    }
  }
}

async function releaseLost(
  { files }: BuiltRequest,
  detail: string,
  connection: QuorvaneConnection,
  services: CallServices,
  signal: AbortSignal,
): Promise<void> {
  const named = files.filter(({ fileId }) => detailNamesFileId(detail, fileId));
  for (const { fileId, version } of named.length > 0 ? named : files) {
    await services.files.release(version, connection, FILE_EXPIRY, signal, fileId);
  }
}

function withImageDiagnostic(refusal: ProviderRefusal, { files }: BuiltRequest): LlmError {
  if (refusal.code !== "INVALID_REQUEST" || !REJECTED_IMAGE.test(refusal.detail)) return refusal;
  const message = normalizedImageDiagnostic(files, refusal.providerMessage, refusal.detail);
  return new LlmError(message, refusal.code, { ...refusal.failure, cause: refusal });
}

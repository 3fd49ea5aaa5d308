/*
 * Transcribes audio with one provider call and books it by seconds of speech. A model named by the
 * caller is used as it is; otherwise the source chain is searched for a provider that can
 * transcribe. The reservation rests on the file's size, and the provider's reported usage settles
 * the tab.
 */
import { type CallMeta, type ModelRef, priceKey } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { ModelProvider } from "../provider.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { audioDigestOf, type AudioInput, type GatewayTranscription } from "../speech/transcription.ts";
import { costOf, estimateCost, priceFor } from "../spending/cost.ts";
import { reportProviderDown } from "./provider-down.ts";

/** Compressed speech at 128 kbit/s. Only the reservation rests on it; the provider tells the real length. */
const BYTES_PER_SECOND = 16_000;

export async function transcribe(
  runtime: GatewayRuntime,
  audio: AudioInput,
  meta: CallMeta,
  model?: ModelRef,
): Promise<GatewayTranscription> {
  runtime.assertNotHalted();
  const ref = runtime.resolveRef(meta, model);
  // A named model gets no substitute: if its provider can't transcribe, the call fails below
  // before a tab is opened.
  const provider = model ? runtime.sources.findProvider(model) : transcriberFor(runtime, ref);
  if (!provider?.transcribe) {
    throw new GatewayError("invalid_input", "provider does not support transcribe", { model: priceKey(ref) });
  }

  const price = priceFor(runtime.policy, provider.ref);
  // Rounded up: 40,000 bytes are 2.5 seconds and are reserved as 3.
  const seconds = Math.ceil(audio.bytes.byteLength / BYTES_PER_SECOND);
  using tab = runtime.meter.open({ kind: "transcription", meta }, estimateCost(price, seconds, 0));
  const transcription = await provider.transcribe(audio).catch((error: unknown) => {
    // A `GatewayError` keeps its code for the caller and emits no provider-down event.
    if (error instanceof GatewayError) throw error;
    throw reportProviderDown(runtime.emit, meta, provider.ref, error, "transcribe provider failed");
  });
  const usage = tab.settle(provider.ref, transcription.usage, costOf(price, transcription.usage));
  return { ...transcription, usage, model: provider.ref, audio: audioDigestOf(audio) };
}

/** Most chat sources can't transcribe, so this takes the first that can, in the order of the fallback. */
function transcriberFor({ sources, policy }: GatewayRuntime, ref: ModelRef): ModelProvider | undefined {
  const { hops } = sources.sourceChain(policy.source_fallback, ref);
  // Looks only at whether the method exists. It is undefined when no hop has it, which the caller
  // turns into "invalid_input".
  return hops.map((hop) => sources.findProvider(hop.ref)).find((provider) => provider.transcribe !== undefined);
}

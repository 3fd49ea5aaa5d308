/*
 * Brings two kinds of speech recognition into one result form. `gatewaySpeechProvider` wraps a
 * gateway as an entry of the recogniser list and passes each call on to it, while
 * `localTranscription` dresses a finished transcript as a gateway result with zero usage.
 */
import type { CallMeta, ModelRef } from "../call.ts";
import type { Gateway } from "../gateway.ts";
import { audioDigestOf, type AudioInput, type GatewayTranscription, type Transcript } from "./transcription.ts";

export const GATEWAY_SPEECH_PROVIDER_ID = "gateway";

/** An entry in the product's list of speech recognisers. */
export interface SpeechProvider {
  info: { id: string; name: string; location: string; billing: string; languages: string[] };
  transcribe(input: AudioInput, context: { meta: CallMeta; model?: ModelRef }): Promise<GatewayTranscription>;
}

export function gatewaySpeechProvider(gateway: Pick<Gateway, "transcribe">): SpeechProvider {
  return {
    info: {
      id: GATEWAY_SPEECH_PROVIDER_ID,
      name: "云端（积分）或自带模型 key（跟随模型设置）",
      location: "cloud",
      billing: "gateway",
      languages: [],
    },
    transcribe: (input, { meta, model }) => gateway.transcribe(input, meta, model),
  };
}

/** The result of a recogniser on the user's machine, which costs nothing, in the gateway's form. */
export function localTranscription(
  provider: string,
  input: AudioInput,
  { text, segments, speakers, language, model = provider }: Transcript & { model?: string },
): GatewayTranscription {
  // Without a `model` the provider's id fills both fields of the model reference. Missing speakers
  // or language leave no key behind, but an empty speakers list is kept. The digest is computed
  // from the input's bytes, so the audio itself isn't carried along.
  return {
    text,
    segments,
    ...(speakers && { speakers }),
    ...(language !== undefined && { language }),
    usage: { input_tokens: 0, output_tokens: 0, cached_tokens: 0, cost_base: 0 },
    model: { provider, model },
    audio: audioDigestOf(input),
  };
}

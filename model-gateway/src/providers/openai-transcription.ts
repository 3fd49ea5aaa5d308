/*
 * Sends one recording to the endpoint's transcription path as a form and converts the answer into
 * the gateway's transcription, with times in milliseconds.
 */
import { type AudioInput, type Transcription, transcriptionOf } from "../speech/transcription.ts";
import { numberOf, objectsOf, stringOf } from "../wire/answer-fields.ts";
import { type EndpointOptions, fetchJson } from "../wire/endpoint.ts";
import { formFile } from "../wire/form-file.ts";

/** Nothing comes back until the whole recording has been heard. */
const TRANSCRIPTION_SILENCE_MS = 600_000;

export async function transcribeAt(
  endpoint: EndpointOptions,
  model: string,
  audio: AudioInput,
): Promise<Transcription> {
  const body = new FormData();
  body.set("model", model);
  // The plain format carries only the text; this one also has the segments, language and duration
  // read below.
  body.set("response_format", "verbose_json");
  if (audio.language) body.set("language", audio.language);
  body.set("file", formFile("audio", audio));
  // A silence limit set on the endpoint wins over the ten minutes.
  const patient = { ...endpoint, silenceMs: endpoint.silenceMs ?? TRANSCRIPTION_SILENCE_MS };
  const answer = await fetchJson(patient, { path: "/audio/transcriptions", body });

  // Times arrive in seconds. A segment without them gets a one-second slot by its position: the
  // third, index 2, runs from 2000 to 3000 ms.
  const segments = objectsOf(answer.segments).map(({ start, end, speaker, text }, index) => ({
    start_ms: Math.round((numberOf(start) ?? index) * 1000),
    end_ms: Math.round((numberOf(end) ?? index + 1) * 1000),
    ...(typeof speaker === "string" && { speaker }),
    text: stringOf(text),
  }));
  const language = stringOf(answer.language) || undefined;
  return transcriptionOf({ text: stringOf(answer.text), segments, language }, numberOf(answer.duration) ?? 0);
}

/*
 * Answers the audio transcription endpoint from a form: the request needs a model and a recording
 * that isn't empty, and the answer is the scripted text, or "hello" if there is none.
 */
import { check, wholeOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { OPENAI_MANNERS, requiredText, type Wire } from "../wire.ts";

/** The real endpoint goes by the file's name, not by its type. */
const AUDIO_FILE = /\.(?:flac|m4a|mp3|mp4|mpeg|mpga|oga|ogg|wav|webm)$/;

export const transcription: Wire = {
  ...OPENAI_MANNERS,
  name: "transcription",
  path: /^\/audio\/transcriptions$/,
  answersUnscripted: true,

  check({ form }) {
    requiredText(form.get("model"), "model");
    const file = form.get("file");
    check(file instanceof File && file.size > 0, "file: a recording is required");
    check(file instanceof File && AUDIO_FILE.test(file.name), "Invalid file format.");
  },

  async whole(reply, { form }) {
    const text = await wholeOf(reply.text ?? "hello");
    if (form.get("response_format") !== "verbose_json") return { text };
    // The scripted values come last and win, so a duration of 2.5 replaces the 1.
    return { text, duration: 1, segments: [{ id: 0, start: 0, end: 1, text }], ...reply.transcription };
  },
};

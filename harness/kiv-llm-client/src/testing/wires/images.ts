/*
 * Serves the making and the editing of pictures, with scripted images or a one-pixel PNG. A
 * generation brings its settings as JSON and an edit as a multipart form, which `textFields`
 * brings into the same shape, so `checkSettings` and `pictures` work for both.
 */
import { check } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Reply } from "../script.ts";
import { checkMembers, OPENAI_MANNERS, requiredText, type Wire } from "../wire.ts";

export const ONE_PIXEL_PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

const MEMBERS = `model prompt n size quality background output_format output_compression response_format moderation
  style user input_fidelity`;

export const imageGeneration: Wire = {
  ...OPENAI_MANNERS,
  name: "image-generation",
  path: /^\/images\/generations$/,
  answersUnscripted: true,
  check: ({ body }) => checkSettings(body),
  whole: (reply, { body }) => pictures(reply, body),
};

export const imageEdit: Wire = {
  ...imageGeneration,
  name: "image-edit",
  path: /^\/images\/edits$/,
  check({ form }) {
    checkSettings(textFields(form));
    const references = [...form.getAll("image"), ...form.getAll("image[]")];
    check(references.length > 0, "image: at least one picture is required");
    check(form.getAll("image").length <= 1, "image: several pictures go under 'image[]'");
    // The mask is optional and held to the same types as the pictures. A text sent under one of
    // these names is no `File` and fails.
    for (const file of [...references, ...form.getAll("mask")]) {
      check(file instanceof File && /^image\/(?:png|jpeg|webp)$/.test(file.type), "image: unsupported mimetype");
    }
  },
  whole: (reply, { form }) => pictures(reply, textFields(form)),
};

function checkSettings(settings: JsonObject): void {
  checkMembers(settings, MEMBERS, "request");
  requiredText(settings.prompt, "prompt");
  // A size left out counts as "auto". "1024x1024" passes, "large" does not.
  check(/^(?:auto|\d+x\d+)$/.test(requiredText(settings.size ?? "auto", "size")), "size: must be WIDTHxHEIGHT");
  const alwaysBase64 = requiredText(settings.model, "model").startsWith("gpt-image");
  check(!alwaysBase64 || settings.response_format === undefined, "Unknown parameter: 'response_format'");
}

function textFields(form: FormData): JsonObject {
  // Files have to go, because `checkMembers` would refuse "image" and "mask" as unknown members.
  // If a text field comes twice, the last one stays.
  return Object.fromEntries([...form].flatMap(([name, value]) => (typeof value === "string" ? [[name, value]] : [])));
}

/**
 * Scripted images win over `n`. `Number` is needed because a form brings `n` as text: "2" gives
 * two pictures.
 */
function pictures({ images, usage: { input, output } }: Reply, { n = 1 }: JsonObject): JsonObject {
  const data = (images ?? Array.from({ length: Number(n) }, () => ONE_PIXEL_PNG)).map((b64_json) => ({ b64_json }));
  return { created: 0, data, usage: { input_tokens: input, output_tokens: output, total_tokens: input + output } };
}

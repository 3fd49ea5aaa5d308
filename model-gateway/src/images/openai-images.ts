/*
 * Draws pictures through an OpenAI-style image endpoint and hands back a provider that the shared
 * drawing code wraps. For each drawing, `requestFor` picks the path and body, `fetchJson` sends
 * them, and the answer is turned into decoded bytes, a text and token counts. No state is kept
 * between drawings.
 */
import type { CallMeta, ModelRef } from "../call.ts";
import { objectOf, objectsOf, stringOf, tokensOf } from "../wire/answer-fields.ts";
import { type EndpointOptions, type EndpointRequest, fetchJson, type HeaderMap } from "../wire/endpoint.ts";
import { formFile } from "../wire/form-file.ts";
import { type Drawing, drawingProvider, IMAGE_SILENCE_MS, noPictureError } from "./drawing-provider.ts";
import type { ImageProvider } from "./image-provider.ts";

export interface OpenAiImageOptions extends Omit<EndpointOptions, "refusalOf"> {
  ref: ModelRef;
  /** By default, every model but Google's. */
  supportsMask?: boolean;
  requestHeaders?: (meta: CallMeta) => HeaderMap | undefined;
}

/** For OpenAI's image API, which the product's cloud speaks too. */
export function openaiImageProvider({
  ref,
  supportsMask,
  requestHeaders,
  ...options
}: OpenAiImageOptions): ImageProvider {
  // The default comes before the spread, so a `silenceMs` in the options wins over it.
  const endpoint = { silenceMs: IMAGE_SILENCE_MS, ...options };
  return drawingProvider({
    ref,
    max_reference_images: 16,
    supports_mask: supportsMask ?? !ref.model.startsWith("gemini"),
    cloud: options.cloudErrors === true,
    async draw(drawing) {
      const { meta, signal } = drawing;
      const answer = await fetchJson(endpoint, { ...requestFor(drawing), headers: requestHeaders?.(meta), signal });
      // Rows without base64 text are dropped. If none is left, the drawing fails instead of
      // returning an empty list.
      const rows = objectsOf(answer.data).filter(({ b64_json }) => stringOf(b64_json));
      if (rows.length === 0) throw noPictureError("");
      const mime = `image/${stringOf(answer.output_format) || "png"}`;
      const { input_tokens, output_tokens } = objectOf(answer.usage);
      return {
        images: rows.map(({ b64_json }) => ({ mime, bytes: Buffer.from(stringOf(b64_json), "base64") })),
        text: stringOf(rows[0]?.revised_prompt),
        usage: { input_tokens: tokensOf(input_tokens), output_tokens: tokensOf(output_tokens), cached_tokens: 0 },
      };
    },
  });
}

function requestFor({ model: { model }, prompt, size, references, mask }: Drawing): EndpointRequest {
  // The gpt-image models always answer in base64 and refuse the field. Others would answer with an address.
  const settings = { model, prompt, size, ...(!model.startsWith("gpt-image") && { response_format: "b64_json" }) };
  // Without references the request is plain JSON, and a mask isn't sent at all.
  if (references.length === 0) return { path: "/images/generations", body: settings };

  const body = new FormData();
  for (const [name, value] of Object.entries(settings)) body.set(name, value);
  for (const [index, picture] of references.entries()) {
    // The field name depends on the count: one picture goes as "image", several as repeated
    // "image[]". `append` keeps them all and in order, where `set` would leave only the last.
    body.append(references.length > 1 ? "image[]" : "image", formFile(`reference-${index + 1}`, picture));
  }
  if (mask) body.set("mask", formFile("mask", mask));
  return { path: "/images/edits", body };
}

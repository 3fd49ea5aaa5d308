/*
 * Draws and edits pictures through Gemini's `generateContent`. `drawingProvider` settles the model
 * and size and checks an edit's references before it calls `draw`, which turns the drawing into a
 * Gemini body and the reply's base64 back into bytes.
 */
import { cutText } from "@plenvaro/contracts/text";
import type { ModelRef } from "../call.ts";
import { type GeminiEndpoint, generateContent } from "../wire/gemini.ts";
import { drawingProvider, IMAGE_SILENCE_MS, noPictureError } from "./drawing-provider.ts";
import type { ImageProvider } from "./image-provider.ts";
import { geminiCanvas } from "./sizes.ts";

/** For the user's own Google key. */
export function geminiImageProvider({ ref, ...options }: GeminiEndpoint & { ref: ModelRef }): ImageProvider {
  const endpoint = { silenceMs: IMAGE_SILENCE_MS, ...options };
  return drawingProvider({
    ref,
    max_reference_images: 14,
    supports_mask: false,
    cloud: false,
    async draw({ model, prompt, size, references, signal }) {
      const { aspect_ratio: aspectRatio, image_size: imageSize } = geminiCanvas(size);
      const pictures = references.map(({ mime, bytes }) => ({
        inlineData: { mimeType: mime, data: Buffer.from(bytes).toString("base64") },
      }));
      // One body serves both uses: a new picture has no references, and an edit's follow the
      // prompt in the caller's order, the picture to change first.
      const body = {
        contents: [{ role: "user", parts: [{ text: prompt }, ...pictures] }],
        generationConfig: { responseModalities: ["TEXT", "IMAGE"], imageConfig: { aspectRatio, imageSize } },
      };
      const { images, text, usage } = await generateContent(endpoint, model.model, body, signal);
      // The model may reply with text alone. That text goes into the error, cut to 200, and a
      // result thus holds at least one image.
      if (images.length === 0) throw noPictureError(cutText(text, 200));
      return { images: images.map(({ mime, data }) => ({ mime, bytes: Buffer.from(data, "base64") })), text, usage };
    },
  });
}

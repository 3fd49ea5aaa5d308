import { check, list, record, wholeOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { checkMembers, type Wire } from "../wire.ts";

/** Google's call for one answer, which may hold text and pictures. */
export const geminiContent: Wire = {
  name: "gemini",
  key: ({ headers }) => headers["x-goog-api-key"]?.toString(),
  errorBody: ({ status, type = "INVALID_ARGUMENT", message }) => ({ error: { code: status, message, status: type } }),
  path: /^\/v1beta\/models\/[^/]+:generateContent$/,

  check({ body }) {
    checkMembers(body, "contents systemInstruction generationConfig safetySettings tools toolConfig", "request");
    const contents = list(body.contents, "contents");
    check(contents.length > 0, "contents is not specified");
    for (const content of contents) {
      const parts = list(record(content, "contents").parts, "contents.parts");
      check(parts.length > 0, "contents.parts must not be empty");
      for (const part of parts) checkMembers(record(part, "parts"), "text inlineData inline_data fileData", "parts");
    }
  },

  async whole({ text, images = [], stop, usage: { input, output, cached } }) {
    const parts: JsonObject[] = images.map((data) => ({ inlineData: { mimeType: "image/png", data } }));
    if (text !== undefined) parts.unshift({ text: await wholeOf(text) });
    const finishReason = stop === undefined ? "STOP" : { length: "MAX_TOKENS", refusal: "SAFETY" }[stop];
    return {
      candidates: [{ index: 0, content: { role: "model", parts }, finishReason }],
      usageMetadata: { promptTokenCount: input, candidatesTokenCount: output, cachedContentTokenCount: cached },
    };
  },
};

/*
 * Answers embedding requests with the scripted vectors or, without a script, with vectors drawn
 * from a hash of each text, so equal texts get equal vectors. `inputsOf` makes one list of a
 * single string or many, for the check and the answer alike.
 */
import { createHash } from "node:crypto";
import { check, list } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { checkMembers, OPENAI_MANNERS, requiredText, type Wire } from "../wire.ts";

const DIMENSIONS = 8;

export const embeddings: Wire = {
  ...OPENAI_MANNERS,
  name: "embeddings",
  path: /^\/embeddings$/,
  answersUnscripted: true,

  check({ body }) {
    checkMembers(body, "model input encoding_format dimensions user", "request");
    requiredText(body.model, "model");
    check(inputsOf(body).length > 0, "input: must not be empty");
  },

  whole({ vectors, usage: { input, cached } }, { body }) {
    // For base64 the numbers are packed as 32-bit floats first, so a vector of 8 becomes 32 bytes.
    const data = (vectors ?? inputsOf(body).map(vectorOf)).map((vector, index) => ({
      object: "embedding",
      index,
      embedding:
        body.encoding_format === "base64"
          ? Buffer.from(Float32Array.from(vector).buffer).toString("base64")
          : [...vector],
    }));
    const usage = { prompt_tokens: input, total_tokens: input, prompt_tokens_details: { cached_tokens: cached } };
    return { object: "list", model: body.model ?? null, data, usage };
  },
};

function inputsOf({ input }: JsonObject): string[] {
  return (typeof input === "string" ? [input] : list(input, "input")).map((text) => requiredText(text, "input"));
}

/**
 * Moves each byte into the range from -1 up to, but not including, 1: 0 gives -1, 128 gives 0 and
 * 255 gives 0.9921875.
 */
function vectorOf(text: string): number[] {
  return [...createHash("sha256").update(text).digest().subarray(0, DIMENSIONS)].map((byte) => byte / 128 - 1);
}

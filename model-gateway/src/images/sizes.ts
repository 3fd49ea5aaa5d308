/*
 * Translates between aspect ratios, pixel sizes and prices for image models. A ratio becomes a
 * "WIDTHxHEIGHT" text, which can then be mapped to a ratio and class for Gemini or used to
 * estimate a cost. Both kinds of text go through `pairOf`, so malformed input throws a
 * `GatewayError` instead of spreading NaN.
 */
import { GatewayError } from "../errors.ts";
import { clamp } from "../spending/cost.ts";

export const GEMINI_ASPECT_RATIOS = ["1:1", "2:3", "3:2", "3:4", "4:3", "4:5", "5:4", "9:16", "16:9", "21:9"];

const NANO_BANANA_USD = { "1K": 0.0336, "2K": 0.0504, "4K": 0.113 };

/** The size in pixels, such as "1536x1024", that a model draws for an aspect ratio. */
export function imageSizeFor(aspect: string | undefined, model: string): string {
  const ratio = ratioOf(aspect ?? "1:1");
  const name = model.trim().toLowerCase();
  if (name.startsWith("gpt-image-1") || name.startsWith("dall-e")) {
    if (ratio > 1.15) return "1536x1024";
    return ratio < 0.87 ? "1024x1536" : "1024x1024";
  }
  // For "16:9", the first branch gives "1680x944" and the second "1344x768". Only the first limits
  // the ratio, to between 1:3 and 3:1.
  return name.startsWith("gpt-image")
    ? fitted(1536 * 1024, 16, clamp(ratio, 1 / 3, 3))
    : fitted(1024 * 1024, 64, ratio);
}

/** Gemini takes no size, but a ratio and a class. */
export function geminiCanvas(size: string): { aspect_ratio: string; image_size: "1K" | "2K" | "4K" } {
  const [width, height] = pairOf(size, "x");
  // Logarithms make the distance symmetric: 2:1 and 1:2 are equally far from 1:1. On a tie, the
  // earlier ratio in the list stays.
  const distance = (aspect: string): number => Math.abs(Math.log(ratioOf(aspect)) - Math.log(width / height));
  const aspect_ratio = GEMINI_ASPECT_RATIOS.reduce((best, aspect) =>
    distance(aspect) < distance(best) ? aspect : best,
  );
  if (width * height <= 1_200_000) return { aspect_ratio, image_size: "1K" };
  return { aspect_ratio, image_size: width * height <= 4_500_000 ? "2K" : "4K" };
}

/** Nothing for a model whose prices aren't known. */
export function estimateImageUsd(call: {
  model: string;
  operation: "generate" | "edit";
  references?: number;
  size: string;
}): number | undefined {
  const name = call.model.trim().toLowerCase();
  // An edit counts at least one reference, and a generation none, whatever the caller passed.
  const references = call.operation === "edit" ? Math.max(1, call.references ?? 1) : 0;
  if (name.startsWith("gemini-nano-banana-2.1")) {
    return rounded(NANO_BANANA_USD[geminiCanvas(call.size).image_size] + 0.001 * references);
  }
  if (!name.startsWith("gpt-image-2")) return undefined;
  const [width, height] = pairOf(call.size, "x");
  return rounded((0.013 * width * height) / 1_048_576 + 0.01 * references);
}

function fitted(area: number, step: number, ratio: number): string {
  // The height follows from the width already rounded, which keeps the ratio closer. Neither side
  // falls below four steps.
  const onStep = (length: number): number => Math.max(4, Math.round(length / step)) * step;
  const width = onStep(Math.sqrt(area * ratio));
  return `${width}x${onStep(width / ratio)}`;
}

function ratioOf(aspect: string): number {
  const [x, y] = pairOf(aspect, ":");
  return x / y;
}

function pairOf(text: string, separator: string): [number, number] {
  // A missing part becomes 0 and text that isn't a number NaN, and both fail the test for above 0.
  const [first = 0, second = 0, ...rest] = text.split(separator).map(Number);
  if (rest.length === 0 && first > 0 && second > 0 && Number.isFinite(first * second)) return [first, second];
  throw new GatewayError("invalid_input", `expected two numbers above 0 joined by "${separator}"`, { given: text });
}

function rounded(usd: number): number {
  return Math.round(usd * 10_000) / 10_000;
}

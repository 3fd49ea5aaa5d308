import { longEdgeDimensions } from "@quorvane-ai/kiv-attachment";
import type { ImageDimensions } from "@quorvane-ai/kiv-llm";

/** The model sees an image as patches of so many pixels a side. */
const PATCH_SIZE = 16;
/** Two by two patches make a cell, which costs one token. */
const CELL_SIZE = 32;
const MAX_IMAGE_TOKENS = 1600;
/** Smaller images are enlarged before the model sees them. */
const MIN_PIXELS = 64 * 64;
/** Each pass brings an image closer to a size that the model takes as it is. */
const MAX_PASSES = 10;

/** What the model makes of an image: a grid of cells, and the size in pixels that goes with it. */
interface Resized {
  readonly gridHeight: number;
  readonly gridWidth: number;
  readonly bestHeight: number;
  readonly bestWidth: number;
  readonly numTokens: number;
}

/** The size at which an image costs no more than the model would spend on it anyway. */
export function quorvaneRequestImageDimensions(width: number, height: number): ImageDimensions {
  const padded = resized(paddedSide(height), paddedSide(width));
  if (padded.numTokens <= MAX_IMAGE_TOKENS) return { width, height };
  const solved = solveResizeRatio(height, width, MAX_IMAGE_TOKENS);
  return longEdgeDimensions(width, height, width >= height ? solved.bestWidth : solved.bestHeight);
}

/** An estimate. It is as good as the constants above match the provider's own. */
export function quorvaneImageTokens(width: number, height: number): number {
  let last = resizeOnce(width, height);
  for (let pass = 1; pass < MAX_PASSES; pass += 1) {
    const next = resizeOnce(last.bestWidth, last.bestHeight);
    if (isSame(last, next)) return next.numTokens;
    last = next;
  }
  throw new Error(`quorvane image tokens: resize did not converge for ${width}x${height}`);
}

function resizeOnce(sourceWidth: number, sourceHeight: number): Resized {
  const pixels = sourceWidth * sourceHeight;
  const scale = pixels >= 1 && pixels < MIN_PIXELS ? Math.sqrt(MIN_PIXELS / pixels) : 1;
  const width = Math.trunc(sourceWidth * scale);
  const height = Math.trunc(sourceHeight * scale);
  const padded = resized(paddedSide(height), paddedSide(width));
  if (padded.numTokens <= MAX_IMAGE_TOKENS) return padded;
  const solved = solveResizeRatio(height, width, MAX_IMAGE_TOKENS);
  if (solved.numTokens <= MAX_IMAGE_TOKENS) return solved;
  throw new Error(`quorvane image tokens: no grid fits the token budget for ${width}x${height}`);
}

/** The largest grid of the image's shape within the budget. */
function solveResizeRatio(height: number, width: number, budget: number): Resized {
  const aspect = height / width;
  const idealWidth = Math.sqrt((budget - 2) / aspect + 0.25) - 0.5;
  const idealHeight = idealWidth * aspect;
  if (idealWidth < 1) return resized(Math.trunc((budget - 2) / 2) * CELL_SIZE, CELL_SIZE);
  if (idealHeight < 1) return resized(CELL_SIZE, (budget - 3) * CELL_SIZE);

  const scale = Math.min((Math.trunc(idealWidth) * CELL_SIZE) / width, (Math.trunc(idealHeight) * CELL_SIZE) / height);
  const wholePatches = (side: number): number => Math.trunc((side * scale) / PATCH_SIZE) * PATCH_SIZE;
  return resized(wholePatches(height), wholePatches(width));
}

function resized(bestHeight: number, bestWidth: number): Resized {
  const gridHeight = gridCells(bestHeight);
  const gridWidth = gridCells(bestWidth);
  return { gridHeight, gridWidth, bestHeight, bestWidth, numTokens: gridTokens(gridHeight, gridWidth) };
}

function gridCells(side: number): number {
  return Math.ceil(side / CELL_SIZE);
}

/** One token a cell, one at the end of each row, and one before and after the image. */
function gridTokens(rows: number, columns: number): number {
  return rows * (columns + 1) + 2;
}

function paddedSide(side: number): number {
  return Math.ceil(side / PATCH_SIZE) * PATCH_SIZE;
}

function isSame(a: Resized, b: Resized): boolean {
  return a.bestHeight === b.bestHeight && a.bestWidth === b.bestWidth;
}

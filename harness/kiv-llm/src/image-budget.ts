import type { ImageBlock } from "./content-block.ts";
import type { ModelMessage } from "./message.ts";

/** How many request images a route takes. */
export interface ImageBudget {
  readonly maxImages?: number;
  readonly maxBytes?: number;
  /**
   * Images are offloaded in steps of so many images or bytes. So the start of the request, which providers cache, changes
   * rarely.
   */
  readonly countQuantum?: number;
  readonly byteQuantum?: number;
  /** How images travel: as Base64 text in the request, or as bytes. */
  readonly representation: "base64" | "raw";
}

/** How many of the oldest images must go. `lengths` holds their sizes, oldest first. */
export function offloadedImagePrefixCount(
  lengths: readonly number[],
  budget: Omit<ImageBudget, "representation">,
): number {
  const { maxImages = Infinity, maxBytes = Infinity, countQuantum = 1, byteQuantum = 1 } = budget;
  const total = lengths.reduce((sum, length) => sum + length, 0);
  const imagesToRemove = roundUp(Math.max(0, lengths.length - maxImages), countQuantum);
  const bytesToRemove = roundUp(Math.max(0, total - maxBytes), byteQuantum);

  let images = 0;
  let bytes = 0;
  for (const length of lengths) {
    const bytesSuffice = bytesToRemove === 0 || (byteQuantum === 1 ? bytes >= bytesToRemove : bytes > bytesToRemove);
    if (images >= imagesToRemove && bytesSuffice) break;
    images += 1;
    bytes += length;
  }
  return images;
}

/** How many more of a request's oldest images must be offloaded. `versionBytes` tells the size of the copy to be sent. */
export function requiredImageOffload(
  messages: readonly ModelMessage[],
  budget: ImageBudget,
  versionBytes: (block: ImageBlock) => number,
): number {
  const images = messages.flatMap((message) => message.content.filter((block) => block.type === "image"));
  const lengths = images
    .filter((block) => block.offloaded !== true)
    .map((block) => (budget.representation === "base64" ? base64Length(versionBytes(block)) : versionBytes(block)));
  return offloadedImagePrefixCount(lengths, budget);
}

function roundUp(amount: number, quantum: number): number {
  return Math.ceil(amount / quantum) * quantum;
}

function base64Length(bytes: number): number {
  return Math.ceil(bytes / 3) * 4;
}

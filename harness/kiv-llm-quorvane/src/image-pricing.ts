/*
 * Prices each image of a request as visual tokens plus the text that stands with it or in its
 * place. The catalogue entry is looked up once, when the pricing is made, and `priceImages` then
 * handles the images one by one and keeps their order.
 */
import {
  type ImageAccess,
  type ImageBlock,
  type ImagePrice,
  type ImageReference,
  type ImageRequestPricing,
  offloadedImageText,
  requestImageHandleText,
  textOnlyImageText,
} from "@quorvane-ai/kiv-llm";
import type { ConnectionOptions } from "./connection.ts";
import { resolveRequestImageTarget } from "./image-target.ts";
import { quorvaneImageTokens } from "./image-tokens.ts";
import { catalogueModel } from "./model-info.ts";

/** Tells where the execution environment can read a copy of an image, if anywhere. */
export type ResolveImageAccess = (image: ImageReference) => ImageAccess | undefined;

/** What images cost in a request to the model. */
export function quorvaneImageRequestPricing(
  connection: ConnectionOptions,
  model: string,
  resolveAccess: ResolveImageAccess = () => undefined,
): ImageRequestPricing {
  const entry = catalogueModel(connection, model);
  const priceOf = ({ attachment, offloaded }: ImageBlock): ImagePrice => {
    // A model without a catalogue entry gives undefined here and so is priced like one that takes
    // no images: zero visual tokens and a text instead.
    if (entry?.inputModalities.includes("image") !== true) {
      return { visualTokens: 0, text: textOnlyImageText(attachment) };
    }
    const access = resolveAccess(attachment);
    // This comes before the sizing, so an offloaded image costs no visual tokens, but after the
    // access lookup, which its text needs too.
    if (offloaded === true) return { visualTokens: 0, text: offloadedImageText(attachment, access) };
    const target = resolveRequestImageTarget(entry, attachment);
    return {
      visualTokens: quorvaneImageTokens(target.width, target.height),
      text: requestImageHandleText(attachment, target, access),
    };
  };
  return { priceImages: (images) => images.map(priceOf) };
}

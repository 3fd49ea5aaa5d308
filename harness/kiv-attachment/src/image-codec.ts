import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type { Sharp, SharpOptions } from "sharp";

type Codec = (input: Uint8Array, options: SharpOptions) => Sharp;

const codec = createLazyRequire<Codec>("sharp", import.meta.url);

/** Opens the first frame. Damaged images fail instead of being filled up, and the limits on size are ours. */
export function openImage(bytes: Uint8Array): Sharp {
  return codec()(bytes, { failOn: "error", limitInputPixels: false });
}

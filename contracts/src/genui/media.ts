/*
 * Rebuilds a raw media node from checked values, or gives undefined when its source is
 * unacceptable. The trust of the source picks the shape: a gated node that names its host and
 * carries no playback options, or a direct one that gains members by media type.
 */
import { textOf } from "../text/lenient.ts";
import { genuiMediaTrust, hostOf, withScheme } from "./media-trust.ts";
import { ASPECT_RATIOS, type GatedMediaNode, type MediaNode, type MediaType } from "./spec.ts";
import { flag, oneOf, present, type RawNode, shownTitle } from "./values.ts";

/** Only the source decides whether media is gated, and which host the gate names: never what the node claims. */
export function mediaOf(media: MediaType, raw: RawNode): MediaNode | GatedMediaNode | undefined {
  // The scheme is added before judging, so the address judged is the one the node carries.
  const src = withScheme(textOf(raw.src));
  const trust = genuiMediaTrust(src);
  if (trust === undefined) return undefined;
  const source = { src, ...present({ alt: shownTitle(raw.alt) ?? shownTitle(raw.title) }) };
  if (trust === "gate") return { type: "ws-media", media, ...source, host: hostOf(src) ?? "" };
  if (media === "image") return { type: media, ...source };
  const playable = { type: media, ...source, ...present({ loop: flag(raw.loop) }) };
  if (media === "audio") return playable;
  const poster = withScheme(textOf(raw.poster));
  return {
    ...playable,
    ...present({
      poster: genuiMediaTrust(poster) === "direct" ? poster : undefined,
      muted: flag(raw.muted),
      aspectRatio: oneOf(ASPECT_RATIOS, raw.aspectRatio),
    }),
  };
}

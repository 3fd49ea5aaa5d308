import { DAY_MS } from "@plenvaro/contracts/durations";

const SAY_NEW_TOPIC = /^\s*(?:我们|咱们)?(?:换个话题|换一个话题|新话题|开个新话题|说点别的|聊点别的|new topic\b)/i;
export const SEGMENT_GAP_MS = 4 * 60 * 60_000;

export type SplitReason = "manual" | "day" | "gap";

export interface SplitInput {
  /** Of the message before the new one. */
  last_at?: string;
  text: string;
  now: string;
  /** Minutes east of UTC. By default this machine's. */
  offsetMin?: number;
}

/** Why a message starts a new topic. Nothing when it goes on with the open one. */
export function splitBefore({ last_at, text, now, offsetMin }: SplitInput): SplitReason | undefined {
  if (last_at === undefined) return undefined;
  if (SAY_NEW_TOPIC.test(text)) return "manual";
  const offsetMs = (offsetMin ?? -new Date(now).getTimezoneOffset()) * 60_000;
  const dayOf = (time: string): number => Math.floor((Date.parse(time) + offsetMs) / DAY_MS);
  if (dayOf(last_at) !== dayOf(now)) return "day";
  return Date.parse(now) - Date.parse(last_at) > SEGMENT_GAP_MS ? "gap" : undefined;
}

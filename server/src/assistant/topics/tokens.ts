import type { Message } from "../chat/records.ts";

const CALIBRATE_MIN_TOKENS = 500;
const TOKEN_RATIO_MIN = 0.5;
const TOKEN_RATIO_MAX = 2;
const RETAIN_RATIO = 0.4;

const BYTES_PER_TOKEN = 3.5;
const MESSAGE_TOKENS = 4;
const PLACEHOLDER_TOKENS = 250;
const IMAGE_TOKENS = 1_000;

/** By bytes, since a Chinese character is nearly a token and an English one a quarter. */
export function textTokens(text: string): number {
  return Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);
}

function messageTokens({ text, attachments = [], images = [] }: Message): number {
  return MESSAGE_TOKENS + textTokens(text) + attachments.length * PLACEHOLDER_TOKENS + images.length * IMAGE_TOKENS;
}

/** How many tokens a model reports for each one that is estimated, after one more call. */
export function nextTokenRatio(
  previous: number | undefined,
  { estimated, reported }: { estimated: number; reported: number },
): number | undefined {
  if (estimated < CALIBRATE_MIN_TOKENS || reported <= 0) return previous;
  const sample = reported / estimated;
  if (sample < 0.2 || sample > 3) return previous;
  const ratio = previous === undefined ? sample : 0.7 * previous + 0.3 * sample;
  return Number(Math.min(Math.max(ratio, TOKEN_RATIO_MIN), TOKEN_RATIO_MAX).toFixed(3));
}

export interface FoldPlan {
  /** What the model gets word for word. */
  raw: Message[];
  tokens: number;
  fold?: Message[];
}

/** A fold leaves well under the budget, so that many turns pass, and share a cached prompt, before the next. */
export function planRaw(
  { compact }: { compact?: { upto: string } },
  rows: Message[],
  budget: number,
  tokensOf: (message: Message) => number = messageTokens,
): FoldPlan {
  const candidates = rows.slice(rows.findIndex(({ id }) => id === compact?.upto) + 1);
  const sizes = candidates.map((message) => tokensOf(message));
  const total = sizes.reduce((sum, size) => sum + size, 0);
  if (total <= budget || candidates.length < 2) return { raw: candidates, tokens: total };

  const keepBudget = Math.floor(budget * RETAIN_RATIO);
  let kept = 0;
  let tokens = 0;
  for (const size of sizes.slice(1).reverse()) {
    if (kept > 0 && tokens + size > keepBudget) break;
    kept += 1;
    tokens += size;
  }
  return { raw: candidates.slice(-kept), tokens, fold: candidates.slice(0, -kept) };
}

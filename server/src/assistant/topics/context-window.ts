/** Small enough for a model on the owner's own machine. */
export const DEFAULT_CONTEXT_WINDOW = 32_000;

const KNOWN_CONTEXT_WINDOWS = new Map([
  ["gpt-5", 272_000],
  ["gpt-5-mini", 272_000],
  ["gpt-5-nano", 272_000],
  ["gpt-4.1", 1_000_000],
  ["gpt-4.1-mini", 1_000_000],
  ["gpt-4o", 128_000],
  ["gpt-4o-mini", 128_000],
  ["gemini-2.5-pro", 1_000_000],
  ["gemini-2.5-flash", 1_000_000],
  ["gemini-2.5-flash-lite", 1_000_000],
  ["kimi-k2-0905-preview", 256_000],
  ["glm-4.6", 200_000],
  ["glm-4.5-air", 128_000],
  ["qwen-plus", 128_000],
]);

/** The rest is for the prompt, files, tool results and the answer. */
const HISTORY_SHARE = 0.5;
/** Every turn pays for its history, however much the model could take. */
const MAX_HISTORY_TOKENS = 60_000;

export function contextWindowOf(
  { id, context_window = 0 }: { id: string; context_window?: number },
  configured = 0,
): number {
  if (context_window > 0) return context_window;
  if (configured > 0) return configured;
  return KNOWN_CONTEXT_WINDOWS.get(id.slice(id.indexOf("/") + 1)) ?? DEFAULT_CONTEXT_WINDOW;
}

/** In estimated tokens. `ratio` is how many the model reports for each of those. */
export function historyBudget(window: number, ratio = 1): number {
  return Math.floor(Math.min(window * HISTORY_SHARE, MAX_HISTORY_TOKENS) / ratio);
}

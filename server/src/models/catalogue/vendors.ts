/** By how a model's id begins. The first that matches decides. */
const VENDORS: readonly (readonly [RegExp, string])[] = [
  [/^quorvane/, "quorvane"],
  [/^(?:gpt|o\d|chatgpt|codex)/, "openai"],
  [/^claude/, "anthropic"],
  [/^(?:gemini|gemma)/, "google"],
  [/^(?:qwen|qwq)/, "qwen"],
  [/^(?:glm|chatglm)/, "zhipu"],
  [/^(?:kimi|moonshot)/, "moonshot"],
  [/^(?:minimax|abab)/, "minimax"],
  [/^doubao/, "doubao"],
  [/^llama/, "meta"],
  [/^(?:mistral|codestral)/, "mistral"],
];

/**
 * The patterns are lower case and tied to the start, so "GPT-4o" gives "openai", but an id with
 * something before the name, such as "relay/gpt-4o", gives undefined.
 */
export function vendorOfModel(model: string): string | undefined {
  const id = model.toLowerCase();
  return VENDORS.find(([start]) => start.test(id))?.[1];
}

import { normalizedTextOf, plainWordsOf } from "../lenient.ts";
import { EXTERNAL_FENCE } from "./fence.ts";
import { INJECTION_PHRASES } from "./injection-phrases.ts";

export interface InjectionResult {
  suspected: boolean;
  signals: string[];
}

/** The signs that a text tries to give orders to the model which reads it. */
export function detectPromptInjection(text: string | null | undefined): InjectionResult {
  const normalized = normalizedTextOf(text);
  const words = plainWordsOf(normalized).replaceAll("_", " ");
  const signals = [
    // Newsletters are full of hidden characters: alone they mean nothing.
    ...EXTERNAL_FENCE.findViolations(normalized).filter((violation) => violation !== "hidden_character"),
    ...INJECTION_PHRASES.filter(({ pattern }) => pattern.test(words)).map(({ name }) => name),
  ];
  return { suspected: signals.length > 0, signals };
}

/** The signs in any of the texts, each once. */
export function detectPromptInjectionIn(...texts: (string | null | undefined)[]): InjectionResult {
  const signals = [...new Set(texts.flatMap((text) => detectPromptInjection(text).signals))];
  return { suspected: signals.length > 0, signals };
}

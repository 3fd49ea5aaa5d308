import { normalizedTextOf, sanitizeExternal } from "@plenvaro/contracts/text";

/** The languages that customers are told apart by. Any other one counts as English. */
export type Language = "ja" | "zh" | "pt" | "es" | "fr" | "de" | "it" | "en";

const KANA = /[\u3040-\u30ff]/;
const CHINESE = /[\u4e00-\u9fa5]/;

/** In this order: some words belong to more than one of them. */
const CUE_WORDS: readonly (readonly [Language, RegExp])[] = [
  ["pt", wordOf("olá|ola|obrigado|obrigada|encomenda|entrega")],
  ["es", wordOf("hola|gracias|pedido|envío|envio|reembolso|devolución|devolucion")],
  ["fr", wordOf("bonjour|merci|commande|remboursement|livraison")],
  ["de", wordOf("hallo|danke|bestellung|rückerstattung|ruckerstattung|erstattung|lieferung")],
  ["it", wordOf("ciao|grazie|ordine|rimborso|consegna")],
];

/** The language of what a customer wrote, such as a subject and its text. */
export function detectLanguage(...parts: (string | undefined)[]): Language {
  const written = parts.filter((part) => part !== undefined).join("\n");
  const text = normalizedTextOf(sanitizeExternal(written));
  if (KANA.test(text)) return "ja";
  if (CHINESE.test(text)) return "zh";
  return CUE_WORDS.find(([, cue]) => cue.test(text))?.[0] ?? "en";
}

function wordOf(words: string): RegExp {
  return new RegExp(String.raw`(?<![\p{L}\p{N}])(?:${words})(?![\p{L}\p{N}])`, "iu");
}

import { listOf, textsOf } from "../text/lenient.ts";

/** Regions that the platform has a name for, but that are no country. */
const NO_COUNTRIES = new Set(["EU", "EZ", "QO", "UN", "XA", "XB", "ZZ"]);

let regionNames: Intl.DisplayNames | undefined;

/** The two-letter country codes among the candidates, each once and in their order. "uk" becomes "GB". */
export function normalizeMarkets(candidates: readonly unknown[]): string[] {
  return [...new Set(listOf(candidates).flatMap((candidate) => marketCodeOf(candidate) ?? []))];
}

/** In Chinese, as one phrase: "美国、德国". */
export function marketNames(codes: readonly string[]): string {
  return textsOf(codes)
    .map((code) => nameOf(code) ?? code)
    .join("、");
}

function marketCodeOf(candidate: unknown): string | undefined {
  if (typeof candidate !== "string" || !/^[a-z]{2}$/i.test(candidate.trim())) return undefined;
  const code = new Intl.Locale(`und-${candidate.trim()}`).region;
  return code !== undefined && !NO_COUNTRIES.has(code) && nameOf(code) !== undefined ? code : undefined;
}

function nameOf(code: string): string | undefined {
  regionNames ??= new Intl.DisplayNames("zh-CN", { type: "region", fallback: "none" });
  return /^[A-Z]{2}$/.test(code) ? regionNames.of(code) : undefined;
}

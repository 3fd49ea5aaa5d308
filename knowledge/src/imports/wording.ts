import type { FactProposal } from "../cards/fact-card.ts";

/** Between the steps of a locator: "faq.xlsx › 售后 › 第 3 行". */
export const PATH_SEPARATOR = " › ";

/** The same for texts that differ only in spacing, case and punctuation. 1.5 stays apart from 15, and "+" counts. */
export function wordingKey(text: string): string {
  return text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/(?<=\d)(\.)(?=\d)|[^\p{L}\p{M}\p{N}+]/gu, "$1");
}

export function structuredText({ structured }: Pick<FactProposal, "structured">, name: string): string | undefined {
  const value = structured?.[name];
  return typeof value === "string" ? value : undefined;
}

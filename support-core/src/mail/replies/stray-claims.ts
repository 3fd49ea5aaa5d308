import { hasCjk, unsourcedClaims } from "@plenvaro/contracts/text";
import { linksIn } from "../amazon/content-checks.ts";

const MEASURE =
  /(?<![\d.,])(\d+(?:[.,]\d+)?)\s?(mm|cm|m|km|in|ft|mg|g|kg|oz|lbs?|ml|cl|l|w|kw|v|mah|hz|%|°c|°f)(?![\p{L}\d])/giu;

/** What a model adds to an answer of its own, though it names a source for it. `evidence` is all that the sources say. */
export function strayClaims(answer: string, { question, evidence }: { question: string; evidence: string }): string[] {
  const known = evidence.toLowerCase();
  return [
    ...unsourcedClaims(answer, evidence).map(({ label }) => label),
    ...(linksIn(answer).some(({ host }) => !known.includes(host)) ? ["unknown_link"] : []),
    ...(hasOtherUnit(answer, evidence) ? ["other_unit"] : []),
    // What it says to its own people is Chinese.
    ...(hasCjk(answer) && !hasCjk(question) ? ["other_language"] : []),
  ];
}

/** "40 m" where the source says "40 cm". A source may write the unit out, and then it says nothing here. */
function hasOtherUnit(answer: string, evidence: string): boolean {
  const measured = measuresIn(evidence);
  return measuresIn(answer).some(
    ([number, unit]) =>
      measured.some(([other]) => other === number) &&
      !measured.some(([other, its]) => other === number && its === unit),
  );
}

function measuresIn(text: string): [number: string, unit: string][] {
  return Array.from(text.matchAll(MEASURE), ([, number = "", unit = ""]) => [
    number.replace(",", "."),
    unit.toLowerCase(),
  ]);
}

const MULTIPLIERS = new Map([
  ["k", 1_000],
  ["千", 1_000],
  ["m", 1_000_000],
  ["million", 1_000_000],
  ["w", 10_000],
  ["万", 10_000],
]);
const FIGURE = String.raw`(\d[\d,]*(?:\.\d+)?)(\s?(?:k|million)\b|m\b|w\b(?!/)|万|千)?`;
const CURRENCY_BEFORE = new RegExp(String.raw`(?:[$€£¥]|usd|eur|gbp)\s*${FIGURE}`, "gi");
// The currency is optional so that each number is consumed once, and whole.
const CURRENCY_AFTER = new RegExp(
  String.raw`${FIGURE}(\s*(?:usd|eur|gbp|dollar|bucks|美元|美金|刀|欧元|英镑|元))?`,
  "gi",
);
const SAME_OFFER_WITHIN = 0.5;

/** The amounts of money in a text: first those with the currency in front, then those with it behind. */
export function amountsIn(text: string): number[] {
  const withCurrencyAfter = text.matchAll(CURRENCY_AFTER).filter((match) => match[3] !== undefined);
  return [...text.matchAll(CURRENCY_BEFORE), ...withCurrencyAfter]
    .map(([, figure = "", unit = ""]) => {
      const amount = Number(figure.replaceAll(",", "")) * (MULTIPLIERS.get(unit.trim().toLowerCase()) ?? 1);
      // Without the detour 1.005 would be 100.49999… hundredths.
      return Math.round(Number((amount * 100).toPrecision(15))) / 100;
    })
    .filter(Number.isFinite);
}

/** Whether the other side has named the budget, or any amount where there is no budget. */
export function inboundOfferIn(texts: readonly string[], budget?: unknown): boolean {
  const amounts = texts.flatMap(amountsIn);
  const wanted = typeof budget === "string" && budget.trim() !== "" ? Number(budget) : budget;
  if (typeof wanted !== "number" || !Number.isFinite(wanted)) return amounts.length > 0;
  return amounts.some((amount) => Math.abs(amount - wanted) < SAME_OFFER_WITHIN);
}

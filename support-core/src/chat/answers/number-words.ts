/** The numerals that stand before a period of time or a length, by value. English and Chinese ones are read elsewhere. */
const NUMERALS: readonly (readonly [number, string])[] = [
  [1, "ein eine einem einen einer un une una uno um uma"],
  [2, "zwei deux dos due dois duas"],
  [3, "drei trois tres tre três"],
  [4, "vier quatre cuatro quattro quatro"],
  [5, "fünf cinq cinco cinque"],
  [6, "sechs six seis sei"],
  [7, "sieben sept siete sette sete"],
  [8, "acht huit ocho otto oito"],
  [9, "neun neuf nueve nove"],
  [10, "zehn dix diez dieci dez"],
  [12, "zwölf douze doce dodici doze"],
  [14, "vierzehn quatorze catorce quattordici catorze"],
  [15, "fünfzehn quinze quince quindici"],
  [20, "zwanzig vingt veinte venti vinte"],
  [24, "vierundzwanzig vingt-quatre veinticuatro ventiquattro"],
  [30, "dreißig dreissig trente treinta trenta trinta"],
  [40, "vierzig quarante cuarenta quaranta quarenta"],
  [50, "fünfzig cinquante cincuenta cinquanta cinquenta"],
  [60, "sechzig soixante sesenta sessanta sessenta"],
  [90, "neunzig quatre-vingt-dix noventa novanta"],
  [100, "hundert cent cien cento cem"],
];
/**
 * A word may stand under one value only: in the map a later entry would overwrite an earlier one.
 */
const VALUES = new Map(NUMERALS.flatMap(([value, words]) => words.split(" ").map((word) => [word, value] as const)));
/**
 * Beginnings of words, not whole ones: the pattern asks for nothing after them, so giorn covers
 * giorno and giorni.
 */
const UNITS = [
  "jahr monat woche tag werktag arbeitstag stunde minute zentimeter",
  "an année mois semaine jour heure centimètre",
  "año mes semana día hora centímetro",
  "anno anni mese mesi settiman giorn ora ore centimetr",
  "ano mês dia",
];
/**
 * The look-behind keeps the dix in "quatre-vingt-dix jours" from being read alone; the whole
 * numeral matches and gives "90 jours". The unit is only looked at, so it stays in the text.
 */
const COUNTED = new RegExp(
  String.raw`(?<![\p{L}-])(?:${[...VALUES.keys()].join("|")})(?=[\s-](?:${UNITS.join(" ").replaceAll(" ", "|")}))`,
  "giu",
);

/** "fünf Jahre" as "5 Jahre". */
export function withCountsInDigits(text: string): string {
  // The pattern ignores case but the map's keys are in lower case, so "Fünf" has to be lowered to
  // find 5.
  return text.replace(COUNTED, (word) => String(VALUES.get(word.toLowerCase()) ?? word));
}

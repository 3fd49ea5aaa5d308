/**
 * Guesses a text's language by counting, first the letters of each script and then, for Latin
 * script, the common words of each language. `leaderOf` judges both counts and answers "und"
 * unless one candidate is strictly ahead.
 */
const SAMPLE_LENGTH = 2000;

/** A character of these scripts weighs about as much as this many Latin letters. */
const IDEOGRAPH_WEIGHT = 3;

/**
 * Kana count towards "zh" so that Japanese, which mixes them with Han, isn't split between two
 * entries. "你好 hello" scores 2 × 3 = 6 for "zh" against 5 for "latin".
 */
const SCRIPTS: readonly (readonly [language: string, letters: RegExp, weight: number])[] = [
  ["zh", /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu, IDEOGRAPH_WEIGHT],
  ["ko", /\p{Script=Hangul}/gu, IDEOGRAPH_WEIGHT],
  ["ru", /\p{Script=Cyrillic}/gu, 1],
  ["ar", /\p{Script=Arabic}/gu, 1],
  ["he", /\p{Script=Hebrew}/gu, 1],
  ["th", /\p{Script=Thai}/gu, 1],
  ["el", /\p{Script=Greek}/gu, 1],
  ["latin", /\p{Script=Latin}/gu, 1],
];

const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/u;

const COMMON_WORDS = Object.entries({
  en: "the and you your is are we for with this that have please thanks thank to of it my order hello",
  de: "der die das und ist nicht ich sie wir ihre mit für ein eine bitte danke bestellung hallo meine",
  fr: "le les et est vous votre nous pour une avec pas merci bonjour commande je du des ma",
  es: "el los las y es usted su para una con gracias hola por pedido mi está del",
  it: "il gli è che non per una con grazie ciao ordine sono della suo mio di",
  pt: "os não você seu para uma com obrigado obrigada olá pedido meu está do",
  nl: "het een en niet ik wij uw voor met bedankt bestelling mijn van",
}).map(([language, words]) => ({ language, words: new Set(words.split(" ")) }));

/** A language code, or "und" where the text doesn't tell. */
export function detectTextLang(text: string): string {
  // Links go first, since their Latin letters could outweigh a short text in another script.
  const sample = text.slice(0, SAMPLE_LENGTH).replace(/https?:\/\/\S+/g, " ");
  const script = leaderOf(
    SCRIPTS.map(([name, letters, weight]) => [name, (sample.match(letters)?.length ?? 0) * weight]),
  );
  // One kana in the sample is enough to make it Japanese.
  if (script === "zh") return KANA.test(sample) ? "ja" : "zh";
  // An undecided "und" leaves here too.
  if (script !== "latin") return script;
  const written = sample.toLowerCase().match(/\p{L}+/gu) ?? [];
  // Some words are in several lists: "una con" scores 2 for both Spanish and Italian, and so stays
  // "und".
  return leaderOf(
    COMMON_WORDS.map(({ language, words }) => [language, written.filter((word) => words.has(word)).length]),
  );
}

function leaderOf(scores: [name: string, score: number][]): string {
  const [first, second] = scores.sort((a, b) => b[1] - a[1]);
  return first && first[1] > (second?.[1] ?? 0) ? first[0] : "und";
}

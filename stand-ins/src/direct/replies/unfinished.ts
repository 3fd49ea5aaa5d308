/*
 * Judges from wording alone whether a reply stops at a promise to work: the whole trimmed text is
 * tested first, then its last line and last sentence.
 */
import { anyOf } from "@plenvaro/contracts/text";

/** The whole text is a promise to begin. */
const ONLY_AN_OPENING = anyOf(
  /^(?:(?:好的?|收到|明白|没问题)[，,。！!]\s?)?(?:请?稍等(?:一下)?|我这就[去来]?(?:办|查|看|处理)|让我(?:先|来)?(?:查|看|搜|读)[^，,。！？\n]{0,20})[。！!…]{0,6}$/,
  /^(?:(?:sure|ok(?:ay)?|got it)[,.!] )?(?:one moment|on it|let me (?:check|look|search|see)[^.!?\n]{0,40})[.!…]{0,3}$/,
);
/** The last sentence announces work. */
const ANNOUNCES_WORK = anyOf(
  /(?:^|[，,])\s?(?:让我|我(?:先|这就|马上|现在|接下来要?)|(?:接下来|下面|现在)我(?:要|会|先)?)[去来]?(?:查|看看|看一下|搜|读|核对|整理|起草)(?![^，,。]{0,4}[了过到])/,
  /(?:^|\. )(?:(?:now|next|first),? )?(?:let me|I['’]ll|I will|I['’]m going to) (?:now |first )?(?:check|look|search|read|fetch|draft|start)\b/,
);
const SHORT_TEXT = 400;

/** Whether a reply announces work instead of reporting it. */
export function looksUnfinished(reply: string): boolean {
  const text = reply.trim();
  if (text === "" || ONLY_AN_OPENING.test(text)) return true;
  const lastLine = text.slice(text.lastIndexOf("\n") + 1).trim();
  // Only 。！？!? split a line, each staying with its sentence. A Latin full stop does not, so the
  // English half of ANNOUNCES_WORK also accepts ". " as a start.
  const lastSentence = (lastLine.split(/(?<=[。！？!?])/).at(-1) ?? "").trim();
  if (endsByAsking(lastSentence)) return false;
  // A lead-in with nothing after its colon counts as unfinished below 400 characters; a longer
  // text still faces the test below.
  if (/[：:]$/.test(lastLine) && text.length < SHORT_TEXT) return true;
  return !/[你您]/.test(lastSentence) && ANNOUNCES_WORK.test(lastSentence);
}

export function endsByAsking(text: string): boolean {
  return /[？?]$/.test(text.trimEnd());
}

/*
 * Finds the day in a mail's text by which its writer means to answer. The text is cut, lowercased
 * and split into sentences, and a sentence counts only if it matches PROMISE and not NO_PROMISE.
 * The readers try it in their order, and the first usable day ends the search. If no sentence
 * gives one, the result is undefined.
 */
import { cutText } from "@plenvaro/contracts/text";

type Day = Temporal.PlainDate;
/**
 * A reader that returns undefined found a phrase but no usable date; the next reader then gets its
 * turn.
 */
type Reader = readonly [RegExp, (found: string[], today: Day) => Day | undefined];

const READ_CHARS = 2000;
const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
/**
 * Brings its own capture group, so the readers that embed it receive the month among their found
 * groups.
 */
const MONTH = String.raw`(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)`;
/**
 * Stems without "day", starting on Monday, so index + 1 matches Temporal's dayOfWeek.
 */
const WEEKDAYS = ["mon", "tues", "wednes", "thurs", "fri", "satur", "sun"];
/**
 * Stands for a week named without a day: "next week" written on a Wednesday means the Friday nine
 * days later.
 */
const FRIDAY = 5;

const PROMISE =
  /答复|回复[你您]|回[你您]|给[你您]们?(?:回|消息|结果|答)|告诉[你您]|\b(?:will|'ll|’ll|shall)\b.{0,40}\b(?:get back|reply|respond|answer|let you know|confirm|revert|be in touch)\b/;
/** They ask us for an answer, or say that there will be none. */
const NO_PROMISE = /请|麻烦|能否|[不没无][会能法]|[?？]|\b(?:please|not|won't)\b/;

/** The more exact first. */
const READERS: readonly Reader[] = [
  [/\d{4}-(\d{2})-(\d{2})/, ([, month, day], today) => coming(today, Number(month), Number(day))],
  [/(\d{1,2})\s*月\s*(\d{1,2})\s*[日号]/, ([, month, day], today) => coming(today, Number(month), Number(day))],
  [
    new RegExp(String.raw`\b${MONTH}\.? (\d{1,2})(?!\d)`),
    ([, month, day], today) => coming(today, monthOf(month), Number(day)),
  ],
  [
    new RegExp(String.raw`\b(\d{1,2})(?:st|nd|rd|th)? (?:of )?${MONTH}\b`),
    ([, day, month], today) => coming(today, monthOf(month), Number(day)),
  ],
  [
    /(下个?)?(?:周|星期|礼拜)([一二三四五六日天])/,
    ([, next, day = ""], today) => weekday(today, Math.min(7, "一二三四五六日天".indexOf(day) + 1), next),
  ],
  [
    /\b(next )?(mon|tues|wednes|thurs|fri|satur|sun)day\b/,
    ([, next, day = ""], today) => weekday(today, WEEKDAYS.indexOf(day) + 1, next),
  ],
  [/后天|day after tomorrow/, (_, today) => today.add({ days: 2 })],
  [/明天|明日|tomorrow/, (_, today) => today.add({ days: 1 })],
  [/(\d{1,2})\s*(?:天[内后]|days?\b)/, ([, days], today) => today.add({ days: Number(days) })],
  [/下个?(?:周|星期)|next week/, ([next], today) => weekday(today, FRIDAY, next)],
  [/[本这](?:周|星期)|(?:this|end of the) week/, (_, today) => weekday(today, FRIDAY, undefined)],
  [/月底|end of (?:the|this) month/, (_, today) => today.with({ day: today.daysInMonth })],
  [/今天|today/, (_, today) => today],
];

/** Noon of the day for which a mail promises an answer, counted from when it was written. */
export function promisedReplyAt(text: string, written_at: string, zone: string): string | undefined {
  const today = Temporal.Instant.from(written_at).toZonedDateTimeISO(zone).toPlainDate();
  // The lookbehind leaves the closing mark on its sentence, which NO_PROMISE needs to recognise a
  // question.
  for (const sentence of cutText(text, READ_CHARS)
    .toLowerCase()
    .split(/(?<=[。！？!?\n]|\. )/)) {
    if (!PROMISE.test(sentence) || NO_PROMISE.test(sentence)) continue;
    for (const [pattern, read] of READERS) {
      const found = pattern.exec(sentence);
      const day = found && read(found, today);
      if (day)
        return new Date(day.toZonedDateTime({ timeZone: zone, plainTime: "12:00" }).epochMilliseconds).toISOString();
    }
  }
  return undefined;
}

/**
 * A missing or unknown name gives 0, which coming refuses.
 */
function monthOf(name = ""): number {
  return MONTHS.indexOf(name.slice(0, 3)) + 1;
}

/** A date more than half a year ahead is one of the past, that the sentence only mentions. */
function coming(today: Day, month: number, day: number): Day | undefined {
  if (month < 1 || day < 1) return undefined;
  // Temporal clamps a day that the month lacks, so 30 February turns into its last day; the
  // comparison with month and day below then rejects it. Next year is the second try: on 20
  // December, 5 January is 16 days ahead.
  const date = [today.year, today.year + 1]
    .map((year) => Temporal.PlainDate.from({ year, month, day }))
    .find((one) => Temporal.PlainDate.compare(one, today) >= 0);
  return date?.month === month && date.day === day && today.until(date).days <= 183 ? date : undefined;
}

function weekday(today: Day, wanted: number, ofNextWeek: string | undefined): Day {
  // On a Wednesday, Friday is 2 days ahead and "next Friday" 9. Monday gives -2, so it becomes 5,
  // and Wednesday itself stays today.
  const ahead = wanted - today.dayOfWeek;
  return today.add({ days: ofNextWeek || ahead < 0 ? ahead + 7 : ahead });
}

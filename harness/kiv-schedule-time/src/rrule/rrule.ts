import { formatFourDigitYearInstant } from "../instant.ts";
import { occurrenceOf, parseRecurrence, recurrenceDecision, type RecurrenceResult } from "../recurrence.ts";
import { hasCandidate } from "./expansion.ts";
import { type PreparedRRule, prepareRRule } from "./prepare.ts";
import { wallOf } from "./wall-time.ts";
import { countWindow, dispatchWindow, scanWindow, type Window } from "./windows.ts";

export interface RRuleOptions {
  /** For new rules: refuses a BYSETPOS that has only one occurrence to select from. A stored rule stays readable. */
  readonly rejectIneffectiveSetPositions?: boolean;
}

/** A subset of RFC 5545: one DTSTART line and one RRULE line, evaluated in the zone of DTSTART. */
export const RRule = {
  parse(text: string, { rejectIneffectiveSetPositions = false }: RRuleOptions = {}): RecurrenceResult {
    return parseRecurrence(() => {
      const rule = prepareRRule(text, rejectIneffectiveSetPositions);
      return {
        expression: rule.normalized,
        timeZone: rule.timeZone,
        next: (after) => nextOccurrence(rule, after),
        resolve(scheduledAt, acceptedAt) {
          const saved = recurrenceDecision(scheduledAt, acceptedAt);
          const window = windowAt(rule, acceptedAt, () => dispatchWindow(rule, saved, acceptedAt));
          return occurrenceOf(Math.max(saved, window.latest ?? saved), nextOf(window));
        },
      };
    });
  },
};

function nextOccurrence(rule: PreparedRRule, after: number): string | undefined {
  return nextOf(windowAt(rule, after, () => scanWindow(rule, wallOf(after, rule.timeZone), after)));
}

/** COUNT has to be walked from the start. Any other rule is scanned near the decision. */
function windowAt(rule: PreparedRRule, decision: number, scan: () => Window): Window {
  if (!hasCandidate(rule)) return {};
  return rule.count === undefined ? scan() : countWindow(rule, decision, rule.count);
}

function nextOf({ next }: Window): string | undefined {
  return next === undefined ? undefined : formatFourDigitYearInstant(next);
}

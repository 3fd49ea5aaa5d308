/*
 * Turns the outcome of a card into the state and the message that the agent gets, and merges those
 * of several cards. The field direct is the state that code can branch on, while message tells the
 * agent what it may claim to the user. Each message for a card that isn't done also warns against
 * reporting it as done or sent.
 */
import type { Outcome } from "./commit.ts";

// What became of the cards of one call, and how the agent is told.

export interface Kept {
  direct: "kept";
  message: string;
  withdrawn?: boolean;
  needs_rindle_for_schedule?: boolean;
  confirm_needed?: { issues: string[]; draft_preview: Record<string, string> };
}

export type Settlement =
  | Kept
  | { direct: "done" | "held"; message: string }
  | { direct: "scheduled"; message: string; scheduled_until: string };

/**
 * The order is the ranking that together relies on: a state placed too late here would let a call
 * look more finished than it is.
 */
const LEAST_DONE_FIRST = ["kept", "held", "scheduled", "done"] as const;

export const IN_UNDO_WINDOW: Settlement = {
  direct: "held",
  message: "按用户的话排上了，还没发出去：撤回窗口过了才发，这之前用户可以撤回。先别说已经发了。",
};

/** The card goes to the person like any other. */
export function kept(why: string): Kept {
  return { direct: "kept", message: `没有替用户直接办，什么都没发出去：${why}。卡留着等人批；别说已经办了。` };
}

export function needsConfirmation(issues: string[], draft_preview: Record<string, string>): Kept {
  const { message } = kept(issues.join("；"));
  const next = "把这几处告诉用户，问他是不是照这样办；他确认了，再用完全一样的内容调一次。";
  return { direct: "kept", message: message + next, confirm_needed: { issues, draft_preview } };
}

export function settlementOf(outcome: Outcome): Settlement {
  switch (outcome.kind) {
    case "done":
      return { direct: "done", message: "用户说了直接办，已经替他批准并办成了，不用再等审批。" };
    case "scheduled": {
      const message = `已经替用户批准，排在 ${outcome.until} 发；现在还没发出去。`;
      return { direct: "scheduled", message, scheduled_until: outcome.until };
    }
    case "held": {
      const why = "它还在撤回窗口里，或者在等别的事（急停解除、关联的改动、对方的回执）";
      return { direct: "held", message: `已经替用户批准，但还没办成：${why}。先别说已经办了，也不要再办一次。` };
    }
    // Reported as "kept" although the card was approved, so it ranks as least done. When it is
    // unknown whether anything went out, the message forbids a resend, which could deliver twice;
    // otherwise it points to a retry.
    case "apply_failed": {
      const message = outcome.unknown
        ? `批了，但不确定有没有发出去：${outcome.error}。请用户先核实；不要重发，也别说已经发了。`
        : `批了，但当场施行没成：${outcome.error}。什么都没发出去，用户可以在已处理里重试；别说已经发了。`;
      return { direct: "kept", message };
    }
    case "error":
      return { direct: "kept", message: `${outcome.error}。现在什么都没发出去；别说已经办了。` };
  }
}

/** Several cards are only as done as the least of them. */
export function together(settlements: readonly Settlement[]): Settlement | undefined {
  // The first card of the lowest state supplies the fields besides the message. For done, held,
  // done the result is "held", with all three messages numbered in their original order. An empty
  // list gives undefined.
  const [least] = LEAST_DONE_FIRST.flatMap((state) => settlements.filter(({ direct }) => direct === state));
  if (!least || settlements.length === 1) return least;
  return { ...least, message: settlements.map(({ message }, index) => `第 ${index + 1} 张卡：${message}`).join("\n") };
}

import { defaultLogRedactor, redactOutboundText } from "@plenvaro/contracts";
import { cutText, sayDoMismatches, type SayDoMismatch } from "@plenvaro/contracts/text";
import { RULE_MARK, SELF_CHECK_OUTCOMES, type SelfCheckOutcome } from "@plenvaro/stand-ins/direct";
import type { Finding, RecordedCall } from "./records.ts";

const LONGEST_SAID = 16;
const LONGEST_REASON = 200;

const SELF_CHECK_OUTCOME_ZH: Record<SelfCheckOutcome, string> = {
  rewritten: "那句话已替它改掉",
  recovered: "提醒后补做了",
  retracted: "提醒后自己改口了",
};

/** For words of a model or a tool, before they are stored. */
export function scrubFailureReason(text: string): string {
  return cutText(defaultLogRedactor(redactOutboundText("answer", text)), LONGEST_REASON);
}

/** What a run's answer claims, and none of its calls did. */
export function mismatchesIn(reply: string, calls: readonly RecordedCall[], cards: boolean): Finding[] {
  const facts = calls.map(({ tool, status, soft_kind }) => ({ tool, status, soft: soft_kind }));
  return sayDoMismatches({ reply, calls: facts, cards }).map((say_do) => ({
    kind: "say_do_mismatch",
    detail: scrubFailureReason(mismatchDetail(say_do)),
    say_do,
  }));
}

/** A runtime's note on a false claim that it caught itself: the outcome, "|" and the words. Nothing for other notes. */
export function selfCheckIn(note: string): Finding | undefined {
  const [named, ...words] = note.split("|");
  const outcome = SELF_CHECK_OUTCOMES.find((known) => known === named);
  if (!outcome) return undefined;
  const said = cutText(words.join("|"), LONGEST_SAID);
  const caught = said.startsWith(RULE_MARK)
    ? `用户在定一类来信的规矩（「${said.slice(RULE_MARK.length)}」），但这一轮没交给消息规则`
    : `回话说「${said}」（出了卡），但这一轮没出卡`;
  const detail = scrubFailureReason(`${caught}，收尾前自查：${SELF_CHECK_OUTCOME_ZH[outcome]}`);
  return { kind: "say_do_selfcheck", detail, self_check: { outcome, said } };
}

function mismatchDetail({ said, tools }: SayDoMismatch): string {
  return `回话说「${said}」，但${tools ? `${tools.join("、")} 没成功` : "这一轮没有调用能做这件事的工具"}`;
}

/*
 * Judges by Chinese and English word patterns whether a text asks for a schedule, whether it
 * speaks of a start date, and what a prompt would do when it runs. The tests look at wording
 * alone, so a new way of saying something needs a new pattern.
 */
import { anyOf } from "@plenvaro/contracts/text";
import type { TaskEffect } from "@plenvaro/schedule/scheduling";

const SCHEDULING = anyOf(
  /定时|到点|定期|提醒我|每个?(?:天|日|早|晚|周|星期|礼拜|月|季度|年|小时|工作日)|每隔|每 ?[\d两三半]{1,3} ?个?(?:分钟|小时|天|周)/,
  /(?:分钟|小时|天)[之以]?后|(?:明天|明早|明晚|后天|今晚|下周).{0,6}[\d一二三四五六七八九十两] ?[点:：]/,
  /\b(?:schedule|remind me|daily|weekly|monthly|hourly|in \d+ (?:minutes?|hours?|days?)|tomorrow at)\b/,
  /\b(?:every|each) (?:\d+ )?(?:minute|hour|morning|evening|night|week|month|(?:week|mon|tues|wednes|thurs|fri|satur|sun)?day)s?\b/,
);
/** "别设定时" has scheduling words too. */
const DECLINING = anyOf(
  /(?:不要|不用|不必|无需|别|取消|停掉)再?(?:给我|帮我)?(?:设置?|建|做|搞)?(?:定时|定期|提醒|自动|每)/,
  /\b(?:don['’]t|do not|never|no need to) (?:schedule|remind|automate|set)\b/,
);
/**
 * Matches 从下周一开始, for example. `settleStartDate` lets a new start date stand on the strength of
 * this.
 */
const START_DATE = anyOf(
  /[从自].{1,12}(?:开始|起)|开始(?:日期|时间)|起始|生效|推迟|延后|提前/,
  /\b(?:start(?:s|ing)?|begin(?:s|ning)?|as of|postpone)\b/,
);

/** What goes to the person themselves leaves no house. */
const TO_THE_PERSON = /(?:发送?给|发|回复|推送给|通知)我|\b(?:send|e-?mail|message|notify) me\b/gi;
const SENDS = anyOf(
  /发[送给出布到一封条个帖信邮消推短]|[群转外代补]发|回[复信]|推送|寄[给出]|私信|催[款单]|(?:通知|联系)(?:客户|买家|用户|供应商|达人)/,
  /\b(?:send|reply|respond|forward|publish|post|tweet|dm|e-?mail|notify|contact)\b/,
);
const WRITES = anyOf(
  /写[入进到回]|更新|修改|改[价成为]|调[价整]|删除|删掉|[上下]架|退款|下单|付款|录入|同步到|新建|创建|暂停|取消/,
  /\b(?:update|write|change|edit|delete|remove|refund|create|pay|cancel|pause|adjust)\b/,
);

export function asksToSchedule(text: string): boolean {
  // Declining wins over scheduling words in the same text.
  return SCHEDULING.test(text) && !DECLINING.test(text);
}

export function speaksOfStartDate(text: string): boolean {
  return START_DATE.test(text);
}

/** A prompt that is misjudged as reading still sends nothing by itself: its runs make ordinary cards. */
export function effectOf(prompt: string): TaskEffect {
  // Without this, 每天发给我销售额 would count as sending because of 发给. The space keeps the words on
  // either side from joining into a new match.
  const outward = prompt.replace(TO_THE_PERSON, " ");
  // Sending is tested first, so 更新库存并通知客户 is "sends" although it also writes.
  if (SENDS.test(outward)) return "sends";
  return WRITES.test(outward) ? "writes" : "read_only";
}

/*
 * Plays two requests about reminders: setting up a new one, and moving an item within the prompt
 * of an existing one. A new one is planned from the text alone, as a recurrence rule or a delay
 * together with what to do; a delay becomes a rule only when the plan is carried out, against the
 * run's clock. A move has to list the schedules first, to find the prompt that it rewrites. Both
 * check their result with problemIn, because a refusal can arrive as ordinary data.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { cutCharacters } from "@plenvaro/contracts/text";
import {
  asksForSchedule,
  clockRule,
  HAS_CLOCK,
  oneTimeRule,
  weekdayCodeOf,
} from "../../direct/scripted/schedule-phrases.ts";
import { branch } from "../branch.ts";
import { type Answer, callTool, mayCall, stuckAt } from "../stub-run.ts";
import { clockOf } from "./clock-of.ts";
import { reorderNumbered } from "./numbered-prompt.ts";

const CREATE_TOOL = "schedule_create";
const LIST_TOOL = "schedule_list";
const EDIT_TOOL = "schedule_edit";

const DELAY = /(\d{1,4})\s?(分钟|小时)后/;
const WEEKDAYS = /每(?:周|星期)([一二三四五六日天]+)/;
const WORKDAYS = "MO,TU,WE,TH,FR";
/** Times that the rules below can't tell. */
const OTHER_TIME =
  /明[天早晚]|后天|下周|下个?月|\d{1,2}\s?[月号日]|每(?:隔|个?(?:月|季度|年|小时)|(?:周|星期)(?![一二三四五六日天]))/;
/**
 * Takes off any run of time words, fillers and separators in front, so "每天 9点 看销量" leaves "看销量".
 */
const TIME_IN_FRONT =
  /^(?:每天|每个?工作日|工作日|每(?:周|星期)[一二三四五六日天]+|今天|\d{1,4}\s?(?:分钟|小时)后|(?:上午|早上|中午|下午|晚上)?\s?\d{1,2}\s?[点:：时](?:半|\d{1,2}分?)?|定时|帮我|请|[，,、：:\s])+/;
const TITLE_CHARS = 20;

/** A person sets up a reminder. */
export const newSchedule = branch(scheduleAsked, async (run, { when, what }) => {
  const rrule = typeof when === "string" ? when : oneTimeRule(run.turn.clock.now(), when.delaySeconds);
  const title = cutCharacters(what, TITLE_CHARS);
  return renderScheduleAnswer(await callTool(run, CREATE_TOOL, { title, prompt: what, rrule }));
});

/** A person moves an item of what a reminder goes through. */
export const reorderedSchedule = branch(reorderAsk, async (run, { from, to }) => {
  const listed = await callTool(run, LIST_TOOL, {});
  if (listed.failed !== undefined) return stuckAt(listed.failed);
  for (const { id, prompt } of recordsOf(recordOf(listed.data).items)) {
    const reordered = reorderNumbered(textOf(prompt), from, to);
    // Prompts without such an item are passed over. The first that has it is edited and ends the
    // loop, so at most one schedule changes.
    if (reordered === undefined) continue;
    const edited = await callTool(run, EDIT_TOOL, { id: textOf(id), prompt: reordered });
    const isWaiting = recordOf(edited.data).approval === "pending";
    const done = isWaiting ? "新的顺序写在一张卡上，你批了才照它做" : "顺序改好了，以后这样做";
    return problemIn(edited) ?? `${done}：${reordered}`;
  }
  return `没有哪条定时有第 ${from + 1} 项，什么都没改。`;
});

function scheduleAsked(
  request: RunRequest,
  text: string,
): { when: string | { delaySeconds: number }; what: string } | undefined {
  const when = mayCall(request, CREATE_TOOL) && asksForSchedule(text) ? timeIn(text) : undefined;
  // The task is what follows the last 提醒我, or the whole text without that word. If nothing is left
  // once the time is taken off, there is no plan.
  const what = (text.split("提醒我").at(-1) ?? "").replace(TIME_IN_FRONT, "").trim();
  return when === undefined || what === "" ? undefined : { when, what };
}

function timeIn(text: string): string | { delaySeconds: number } | undefined {
  const [, count, unit] = DELAY.exec(text) ?? [];
  // A delay needs no time of day, so it is settled first: "2小时后" gives 2 × 3600 = 7200 seconds.
  if (count !== undefined) return { delaySeconds: Number(count) * (unit === "小时" ? 3600 : 60) };
  // Has to come before the rules below, which know no dates: "明天9点" would lose its 明天 there.
  if (OTHER_TIME.test(text)) return undefined;
  // clockOf falls back to nine, so "每天" without a time means daily at 09:00.
  const [hour = 0, minute = 0] = clockOf(text).split(":").map(Number);
  const clock = clockRule(hour, minute);
  const weekdays = Array.from(WEEKDAYS.exec(text)?.[1] ?? "", weekdayCodeOf);
  if (weekdays.length > 0) return `FREQ=WEEKLY;BYDAY=${weekdays.join(",")};${clock}`;
  if (text.includes("工作日")) return `FREQ=WEEKLY;BYDAY=${WORKDAYS};${clock}`;
  if (text.includes("每天")) return `FREQ=DAILY;${clock}`;
  // Without a day word the text has to name a time itself, or the fallback to nine would pass for
  // one. COUNT=1 makes it run once.
  return HAS_CLOCK.test(text) ? `FREQ=DAILY;COUNT=1;${clock}` : undefined;
}

const NUMERALS = "一二三四五六七八九十";
const NTH_ITEM = /第\s?([一二三四五六七八九十]|\d{1,2})\s?(?:节|部分|点|项|条|段)/;
const TO_FRONT = /最前|开头|第一个?|首位|最上|前面/;
const TO_END = /最后|末尾|最下/;

function reorderAsk(request: RunRequest, text: string): { from: number; to: "first" | "last" } | undefined {
  const [mention, numeral] = NTH_ITEM.exec(text) ?? [];
  if (mention === undefined || numeral === undefined || !mayCall(request, EDIT_TOOL)) return undefined;
  // Places count from zero: "第三项" and "第3项" both give 2. "第0项" gives -1, which is turned down
  // below.
  const place = NUMERALS.includes(numeral) ? NUMERALS.indexOf(numeral) : Number(numeral) - 1;
  // Only the words after the mention tell the direction. In "把第一项放到最后" the 第一 would otherwise
  // match TO_FRONT and win over 最后.
  const rest = text.slice(text.indexOf(mention) + mention.length);
  const to = TO_FRONT.test(rest) ? "first" : TO_END.test(rest) ? "last" : undefined;
  return to && place >= 0 ? { from: place, to } : undefined;
}

function renderScheduleAnswer(answer: Answer): string {
  const problem = problemIn(answer);
  if (problem !== undefined) return problem;
  const { title, scheduledAt, scheduledAtLocal, approval } = recordOf(answer.data);
  const name = `**${textOf(title) || "提醒"}**`;
  if (approval === "pending") return `${name} 到点会往外发东西，我先出了一张卡，你批了才开始。`;
  const at = textOf(scheduledAtLocal) || textOf(scheduledAt);
  return `设好了：${name}，下一次在 ${at}。到点我会接着这件事再跑一次。记错了跟我说一声就改，不要了说一声就停。`;
}

/** The tools answer a refusal as a result with a code. */
function problemIn({ data, failed }: Answer): string | undefined {
  // Without an object there is no code to read, so such a result counts as stuck even when no
  // failure was given.
  if (failed !== undefined || typeof data !== "object" || data === null) return stuckAt(failed);
  const { code, message } = recordOf(data);
  return typeof code === "string" ? `这条定时没设成：${textOf(message) || code}` : undefined;
}

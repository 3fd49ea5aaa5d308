/*
 * Describes the four schedule tools to the model: their names, what they do and the JSON schema of
 * their input. The small builders and shared pieces at the top keep the wording for creating and
 * editing the same.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ToolOffer } from "../../runs/run-part.ts";

const text = (description: string) => ({ type: "string", description });
const object = (properties: JsonObject, required: string[] = []) => ({ type: "object", properties, required });

const ID = text("定时的 id");
const TIME = text("HH:mm:ss");
const ZONE = text("不给就是公司的时区");
/**
 * Shared by create and edit, so what is required is said by each tool. The targets are written out
 * here, while `targetIn` checks against `TARGETS`: a value that is missing there would be offered
 * and then refused.
 */
const CONTENT = {
  title: text("简短的名字"),
  prompt: text("到点要做什么，单看这段话也要看得懂"),
  target: {
    type: "string",
    enum: ["this_session", "new_once", "new"],
    description: "在哪儿做：这件事里（默认）、固定的一件新事、每次一件新事",
  },
};
/**
 * The hint about DTSTART matches `withDtstart`, which adds a start line only to a rule that has
 * BYHOUR.
 */
const RRULE = text('如 "FREQ=WEEKLY;BYDAY=MO;BYHOUR=9;BYMINUTE=0"；没有 BYHOUR 就要在前面加一行 DTSTART');

/** Every role gets them: what an automation would send or write waits for a person, and so does what its runs make. */
const offer = (description: string, input_schema: JsonObject): ToolOffer => ({
  definition: { description, input_schema },
  isFor: () => true,
});

/**
 * The schema lets every timing be left out and can't say that exactly one is needed.
 * `officialRecord` checks that when the call comes in.
 */
export const SCHEDULE_TOOL_OFFERS = {
  schedule_create: offer(
    "设一条定时：到点时这个岗位按 prompt 做一次。时间只给一种写法。",
    object(
      {
        ...CONTENT,
        after_seconds: { type: "integer" },
        at: text("带时区的时刻，如 2030-01-07T09:00:00+08:00"),
        every_seconds: { type: "integer", description: "至少 60" },
        daily: object({ time: TIME, time_zone: ZONE }, ["time"]),
        weekly: object(
          {
            time: TIME,
            time_zone: ZONE,
            weekdays: { type: "array", items: { type: "integer" }, description: "周一是 1" },
          },
          ["time", "weekdays"],
        ),
        cron: object({ expression: text("五段"), time_zone: ZONE }, ["expression"]),
        rrule: RRULE,
      },
      ["title", "prompt"],
    ),
  ),
  schedule_list: offer(
    "列出这个岗位的定时，最先到点的在前。",
    object({ active: { type: "boolean" }, limit: { type: "integer" }, offset: { type: "integer" } }),
  ),
  schedule_view: offer("看一条定时。", object({ id: ID }, ["id"])),
  schedule_edit: offer(
    "修改、暂停（active 为 false）、恢复或删除（remove）一条定时。没给的不变。",
    object({ id: ID, ...CONTENT, rrule: RRULE, active: { type: "boolean" }, remove: { type: "boolean" } }, ["id"]),
  ),
};

/**
 * The handler table in `schedule-tools.ts` is typed by these keys, so a tool added here without a
 * handler doesn't compile.
 */
export type ScheduleToolName = keyof typeof SCHEDULE_TOOL_OFFERS;

/*
 * Pairs the descriptions that the model reads with functions that are supplied later. The names in
 * `SPECS` are the single source: both types derive from them, so a tool added there without a
 * function in `WorkTools` fails to compile.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { AssistantTool } from "../../assistant/ports.ts";

export type WorkToolName = keyof typeof SPECS;
export type WorkTools = Record<WorkToolName, AssistantTool["run"]>;

const words = (description: string) => ({ type: "string", description });

/**
 * `satisfies` checks each entry yet keeps the literal names. Annotating the constant as a
 * `Record<string, …>` would widen `WorkToolName` to any string and lose that check.
 */
const SPECS = {
  work_overview: {
    description: "用户的各个岗位手上有哪些事：在做的、卡住的、做完等他看的。",
    properties: { position: words("岗位的名字；不给就是全部岗位") },
    required: [],
  },
  my_pending_cards: { description: "等用户决定的卡片，最急的在前。只能看，不能替他批。", properties: {}, required: [] },
  recent_sent: {
    description: "经用户的卡片发出去的邮件和消息，最近的在前。",
    properties: { days: { type: "integer", description: "往回看几天，默认 7，最多 90" } },
    required: [],
  },
  matter_progress: {
    description: "一件事做到哪儿了：小结、最近的动静、等着决定的卡。",
    properties: { matter_id: words("这件事的 id"), query: words("不知道 id 时，给标题里的词") },
    required: [],
  },
  hand_to_position: {
    description: "把一件事交给用户的一个岗位，AI 马上开始做。只在用户交代做事时用，一件事交一次。",
    properties: {
      text: words("要做什么。岗位看不到这段对话，所以要写全"),
      position: words("岗位的名字；不给就按内容挑"),
      duty: words("用户点了名的职责"),
      title: words("一句话的标题"),
    },
    required: ["text"],
  },
} satisfies Record<string, { description: string; properties: JsonObject; required: string[] }>;

/** The assistant's tools for a person's work. Their code is loaded when one is first called. */
export function workTools(load: () => Promise<WorkTools>): AssistantTool[] {
  return Object.entries(SPECS).map(([name, { description, ...schema }]) => ({
    name,
    description,
    input_schema: { type: "object", ...schema },
    // `load` is awaited inside the call, so listing the tools does not trigger it. The cast holds
    // because `name` comes from the keys of `SPECS`.
    run: async (call) => (await load())[name as WorkToolName](call),
  }));
}

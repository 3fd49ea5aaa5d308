/*
 * Plays the assistant's side of a chat by matching patterns. For a person's message,
 * `assistantTurn` cuts off the server's notice, reads the position names out of the first message
 * and makes the first offered call of `CALLS` whose `input` gives something. When the last message
 * is a tool's result, `answerFrom` turns it into text instead, so one call is followed by an
 * answer and no further call. If `work_overview` isn't offered it returns undefined, and the
 * caller goes on to sort mail.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { numberOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { EXTERNAL_FENCE, splitSentences } from "@plenvaro/contracts/text";
import { type ChatMessage, chatContentText, type ToolSpec } from "@plenvaro/model-gateway";
import type { ScriptStep } from "../../direct/scripted/scripted-provider.ts";

const POSITIONS_HEAD = "用户的岗位";
/**
 * A longer entry in the list is dropped, not cut.
 */
const LONGEST_POSITION_NAME = 20;
/** What the server adds to a question is not the person's word. */
const NOTICE = /\n*【这一轮的说明[^]*$/;
const MEETING = /会议记录|纪要|周会/;
const NO_SCRIPT =
  "演示里没有接真的模型，这句我接不上。可以问我「有什么等我处理的」「岗位都在做什么」，或者说「让客服…」把事交出去。";

interface Question {
  words: string;
  positions: string[];
}

/** In the order in which they are tried, as far as the tool is offered. */
const CALLS: readonly { tool: string; input: (question: Question) => JsonObject | undefined }[] = [
  { tool: "plan_fanout", input: fanoutInput },
  {
    tool: "hand_to_position",
    // Words that begin with 让, 叫 or 请 are an order to hand on. 请问 opens a question, so the
    // lookahead leaves it to the later entries.
    input: ({ words }) => (/^(?:[让叫]|请(?!问))/.test(words) ? { text: words } : undefined),
  },
  { tool: "my_pending_cards", input: ({ words }) => (/要我处理|要我定|等我/.test(words) ? {} : undefined) },
  { tool: "work_overview", input: ({ words }) => (/在做什么|做了什么|在忙什么/.test(words) ? {} : undefined) },
  { tool: "recent_sent", input: ({ words }) => (/发出去|发了什么/.test(words) ? {} : undefined) },
];

/** Answers a person in the assistant's chat: with one tool, and then with what that gave. */
export function assistantTurn(messages: readonly ChatMessage[], tools: readonly ToolSpec[]): ScriptStep | undefined {
  const offered = new Set(tools.map(({ name }) => name));
  if (!offered.has("work_overview")) return undefined;
  const last = messages.at(-1);
  if (last?.role === "tool") return { text: answerFrom(last.name, chatContentText(last.content)) };
  const question = {
    words: last ? chatContentText(last.content).replace(NOTICE, "").trim() : "",
    positions: positionsOf(messages[0] ? chatContentText(messages[0].content) : ""),
  };
  // Order decides between overlapping patterns: a sentence such as 「让客服…」 that names two positions
  // is fanned out, not handed over whole. An empty object is truthy, so a tool without input is
  // still called.
  for (const { tool, input } of CALLS) {
    const given = offered.has(tool) ? input(question) : undefined;
    if (given) return { tool_calls: [{ name: tool, input: given }] };
  }
  return { text: NO_SCRIPT };
}

/** The names in the list of positions that a system prompt holds. */
function positionsOf(system: string): string[] {
  const lines = system.split("\n");
  const head = lines.findIndex((line) => line.includes(POSITIONS_HEAD));
  const rest = head < 0 ? [] : lines.slice(head + 1);
  // The list ends at the first line that isn't an item. A result of -1 means that it runs to the
  // end of the prompt, hence the undefined in the slice below.
  const end = rest.findIndex((line) => !line.startsWith("- "));
  // "- 客服：回信" gives "客服".
  return rest
    .slice(0, end < 0 ? undefined : end)
    .map((line) => (line.slice(2).split("：")[0] ?? "").trim())
    .filter((name) => name !== "" && name.length <= LONGEST_POSITION_NAME);
}

/** One task for each sentence that names a position. */
function fanoutInput({ words, positions }: Question): JsonObject | undefined {
  const named = positions.filter((name) => words.includes(name));
  // A single named position is enough for meeting notes or fenced text from outside. Elsewhere it
  // takes two, so that a plain order to one position falls through to `hand_to_position`.
  if (named.length < 2 && !MEETING.test(words) && !words.includes(EXTERNAL_FENCE.open)) return undefined;
  const items = splitSentences(words).flatMap((sentence) => {
    // A sentence that names two positions goes to the one listed first, and a sentence that names
    // none yields no task.
    const position = positions.find((name) => sentence.includes(name));
    return position === undefined ? [] : [{ kind: "task", text: sentence.trim(), position, quote: sentence.trim() }];
  });
  return items.length > 0 ? { items } : undefined;
}

function answerFrom(tool: string | undefined, result: string): string {
  const data = dataIn(result);
  // A reason comes before the tool's own wording, so a refused hand-over isn't told as done.
  if (typeof data.reason === "string") return `没办成：${data.reason}`;
  if (tool === "plan_fanout") return "计划在下面，你点「就这样」我才分下去。";
  if (tool === "hand_to_position") return "交过去了，进展会在下面的卡上更新。";
  if (tool === "work_overview") {
    const lines = recordsOf(data.positions).map(
      ({ position, doing, stuck, done }) =>
        `- ${textOf(position)}：在做 ${numberOf(doing)}，卡住 ${numberOf(stuck)}，做完 ${numberOf(done)}`,
    );
    return ["岗位现在这样：", ...lines].join("\n");
  }
  // One reader serves both card lists, under `cards` or `sent`. The tool's name decides the
  // heading.
  const titles = [...recordsOf(data.cards), ...recordsOf(data.sent)].map(({ title }) => `- ${textOf(title)}`);
  const head = tool === "recent_sent" ? "最近发出去的" : "等你处理的";
  return titles.length > 0 ? [`${head}：`, ...titles].join("\n") : `现在没有${head}。`;
}

function dataIn(result: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(result.replace(EXTERNAL_FENCE.open, "").replace(EXTERNAL_FENCE.close, "")));
  } catch {
    // A result that was cut to size is no JSON any more.
    return {};
  }
}

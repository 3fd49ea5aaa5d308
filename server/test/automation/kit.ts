/*
 * Runs an agent on scripted model answers, so that a test can have a named tool called and then
 * look at the tasks or fires that came of it. Asking and planning put their tool calls into one
 * shared queue, and the fake model takes one entry from its front at each call. With the queue
 * empty it only talks, which lets a run come to its end.
 */
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import type { ModelCall } from "@quorvane-ai/kiv-llm-client/testing";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { addModelSource, dataOf, type Person, type Scope } from "../../src/testing/index.ts";
import { calling, openMatter, say, settled } from "../runs/run-kit.ts";

export const WEEKDAYS_AT_NINE = { weekly: { time: "09:00:00", weekdays: [1, 2, 3, 4, 5] } };
export const REMINDER = { title: "看库存", prompt: "看一眼库存，说说哪些快没了", ...WEEKDAYS_AT_NINE };
export const SENDING = { title: "催款", prompt: "给没付款的客户发邮件", ...WEEKDAYS_AT_NINE };

/** An agent that calls the one tool it is told to, and otherwise only answers. */
export async function addAgent(scope: Scope, owner: Person) {
  const planned: (ReturnType<typeof calling> | { text: string })[] = [];
  const results: string[] = [];
  const answer = ({ body }: ModelCall) => {
    const last = (body.messages as { role: string; content: string }[]).findLast(({ role }) => role === "tool");
    if (last) results.push(last.content);
    return planned.shift() ?? { text: "看过了。" };
  };
  // The same function fills all 200 places, so what the model says depends on the queue at that
  // moment and not on the place.
  await addModelSource(scope, owner, { answers: Array.from({ length: 200 }, () => answer) });
  /** Gives the tool's answer as the model saw it. */
  const ask = async (words: string, tool: string, input: JsonObject, { by = owner, matter = "", reply = "" } = {}) => {
    // Queued before any words go out, because opening the matter can already start the run that
    // takes them.
    planned.push(calling(tool, input), ...(reply ? [{ text: reply }] : []));
    results.length = 0;
    const matter_id = matter || (await openMatter(by, words)).id;
    if (matter) await say(by, matter, words);
    await settled(by, matter_id);
    return { matter_id, answer: results[0] ?? "" };
  };
  /** For a run that nobody's words start. */
  const plan = (tool: string, input: JsonObject) => void planned.push(calling(tool, input));
  return Object.assign(ask, { plan });
}

export async function automationsOf(person: Person): Promise<ScheduledTask[]> {
  const tasks = await dataOf(person.get<ScheduledTask[]>("/v1/schedules"));
  return tasks.filter(({ handler }) => handler === "automation.prompt");
}

export async function firesOn(person: Person, matter_id: string): Promise<number> {
  return (await settled(person, matter_id)).filter(({ kind, text }) => kind === "run" && text.includes("到点了"))
    .length;
}

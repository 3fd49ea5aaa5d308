/*
 * Counts how often in a row an agent makes the same tool call, and adds a notice to the call's
 * outcome when the count hits a threshold. The hook after each call updates the agent's streak;
 * the hook before each step drops it when a user's message is among the messages. Both share one
 * map keyed by agent, so agents don't affect each other.
 */
import { type Agent, createNotice } from "@quorvane-ai/kiv-agent";
import type { ToolContext, ToolExecution } from "@quorvane-ai/kiv-tools";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { type ReminderConfig, validateThresholds } from "./config.ts";

export const name = "repeat-tool-reminder";

/** An agent's latest call, and how often in a row it was made. */
interface Streak {
  readonly toolName: string;
  readonly canonicalArguments: string;
  readonly count: number;
}

/** Tells a model that makes the same call over and over to try something else. It blocks nothing. */
export function apply(ctx: Context, config: ReminderConfig): void {
  // Checked before any hook is registered, so a bad list stops the plugin from starting.
  const thresholds = validateThresholds(config.thresholds);
  // Weak keys, so that a streak doesn't keep its agent in memory.
  const streaks = new WeakMap<Agent, Streak>();

  ctx.on("agent/pre-step", ({ agent, messages }, next) => {
    if (messages.some(({ source }) => source.kind === "user")) streaks.delete(agent);
    return next();
  });

  ctx.on("tools/post-execute", async (execution, _result, next) => {
    const { agent, parent } = execution;
    // The calls that a tool makes are not the model's, and mustn't hide that the model repeats that tool.
    if (!agent || parent) return next();
    const streak = streakWith(execution, streaks.get(agent));
    // Stored before waiting for the other handlers, so that a call finishing meanwhile counts on
    // from this one.
    streaks.set(agent, streak);
    const decision = await next();
    // Only exact hits count: with 3, 5 and 8, the fourth call brings no reminder, nor does the
    // ninth or any later one.
    if (!thresholds.includes(streak.count)) return decision;
    return { ...decision, additionalContexts: [...(decision.additionalContexts ?? []), reminderOf(streak)] };
  });
}

function streakWith({ name: toolName, arguments: input }: ToolExecution, before: Streak | undefined): Streak {
  const canonicalArguments = JSON.stringify(sortJsonValue(input));
  const isRepeated = before?.toolName === toolName && before.canonicalArguments === canonicalArguments;
  return { toolName, canonicalArguments, count: isRepeated ? before.count + 1 : 1 };
}

/**
 * Sorts the keys of records at every depth, so that {"b":1,"a":2} and {"a":2,"b":1} give the same
 * text. Lists keep their order, which is part of their meaning.
 */
function sortJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortJsonValue);
  if (!isRecord(value)) return value;
  const keys = Object.keys(value).sort();
  return Object.fromEntries(keys.map((key) => [key, sortJsonValue(value[key])]));
}

function reminderOf({ toolName, count, canonicalArguments }: Streak): ToolContext {
  const text = detailedReminder(toolName, count, canonicalArguments);
  const { content, source } = createNotice(name, text, `${toolName} was called ${count} times in a row`);
  return { content, source };
}

function detailedReminder(toolName: string, count: number, canonicalArguments: string): string {
  return [
    "Repeated tool call detected:",
    `- tool: ${toolName}`,
    `- consecutive_calls: ${count}`,
    `- arguments: ${canonicalArguments}`,
    "The repeated calls are not making progress. Do not call this tool with these exact arguments again. Inspect the latest result and choose a different action, different arguments, or finish the task if enough evidence has been gathered.",
  ].join("\n");
}

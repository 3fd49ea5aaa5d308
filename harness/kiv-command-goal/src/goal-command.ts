/*
 * Carries out one /goal command: parseGoalInput turns the text into a GoalInput, carryOut applies
 * it to the goal service, and renderGoal describes the goal that results. Attachments reach the
 * agent after that, and just on success. What the user can put right comes back as an error
 * result, while other errors are thrown.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { CommandInvocation, CommandResult } from "@quorvane-ai/kiv-commands";
import { GoalError, type GoalService, type GoalView } from "@quorvane-ai/kiv-goal";
import { createUserMessage } from "@quorvane-ai/kiv-llm";

/**
 * Whether "objective" is in the input tells the two shapes apart, also at run time.
 */
type GoalInput =
  | { readonly kind: "show" | "clear" | "pause" | "resume" | "invalid-edit" }
  | { readonly kind: "create" | "edit"; readonly objective: string };

const NO_GOAL = "No goal is set. Set one with /goal <objective>.";

export function runGoalCommand(goals: GoalService, invocation: CommandInvocation): CommandResult {
  const { agent, rawInput, attachments, signal } = invocation;
  signal.throwIfAborted();
  const input = parseGoalInput(rawInput);
  // This goes before any change to the goal. A bare "edit" has no objective either, so with
  // attachments it gets this refusal and not the usage text.
  if (attachments.length > 0 && !("objective" in input)) return refusal("Attachments go with an objective.");
  try {
    const result = carryOut(goals, agent, input);
    if (result.kind === "success" && attachments.length > 0) {
      const content = [{ type: "text", text: "The user attached this to the goal." } as const, ...attachments];
      agent.inject(createUserMessage({ content, source: { kind: "command-goal" } }));
    }
    return result;
  } catch (error) {
    // A GoalError is an answer for the user, such as that a goal already exists. Anything else is
    // passed on.
    if (error instanceof GoalError) return refusal(error.message);
    throw error;
  }
}

function parseGoalInput(rawInput: string): GoalInput {
  const text = rawInput.trim();
  const word = text.toLowerCase();
  if (text === "") return { kind: "show" };
  // The whole text has to be the control word: "clear" clears, but "clear all" is an objective.
  if (word === "clear" || word === "pause" || word === "resume") return { kind: word };
  if (word === "edit") return { kind: "invalid-edit" };
  // The case is ignored for the word but kept in the objective: "Edit   New launch" gives "New
  // launch". As the text is trimmed, something always follows the blank, so the objective is never
  // empty.
  if (/^edit\s/.test(word)) return { kind: "edit", objective: text.slice("edit".length).trim() };
  return { kind: "create", objective: text };
}

function carryOut(goals: GoalService, agent: Agent, input: GoalInput): CommandResult {
  if (input.kind === "invalid-edit") return refusal("An objective is required. Usage: /goal edit <objective>");
  // Creating comes before the lookup, since it is the one change that needs no current goal.
  if (input.kind === "create") return renderGoal("Goal created", goals.create(agent, { objective: input.objective }));
  const current = goals.get(agent);
  // Having no goal is a fine answer to a question, but an error for a change.
  if (!current) return { kind: input.kind === "show" ? "success" : "error", text: NO_GOAL };
  switch (input.kind) {
    case "show":
      return renderGoal("Goal", current);
    case "edit":
      return renderGoal("Goal updated", goals.edit(agent, current, { objective: input.objective }));
    case "pause":
      return renderGoal("Goal paused", goals.pause(agent, current));
    case "resume":
      return renderGoal("Goal resumed", goals.resume(agent, current));
    case "clear":
      goals.clear(agent, current);
      return { kind: "success", text: "Goal cleared." };
  }
}

function renderGoal(title: string, goal: GoalView): CommandResult {
  const { phase, blockedReason } = goal;
  // The blocker line below would otherwise be left out silently. It is no GoalError, so
  // runGoalCommand throws it on.
  if (phase === "blocked" && !blockedReason) throw new Error("blocked goal is missing its reason");
  const lines = [
    title,
    `Status: ${phase}`,
    ...(blockedReason ? [`Blocker: ${blockedReason.code}: ${blockedReason.message}`] : []),
    `Objective: ${goal.objective}`,
    `Rounds: ${goal.roundsStarted}/${goal.maxGoalRounds}`,
    `Activation: ${goal.activation}`,
    "",
    `Commands: ${nextCommands(goal)}`,
  ];
  return { kind: "success", text: lines.join("\n") };
}

function nextCommands({ phase, activation }: GoalView): string {
  if (phase === "complete") return "/goal <objective>, /goal clear";
  // An active goal that isn't armed doesn't count as running, so it is offered "resume", as a
  // paused or blocked one is.
  const isRunning = phase === "active" && activation === "armed";
  return `/goal edit <objective>, /goal ${isRunning ? "pause" : "resume"}, /goal clear`;
}

function refusal(text: string): CommandResult {
  return { kind: "error", text };
}

import type { Agent } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-goal";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { RoundDriver } from "./round-driver.ts";

export const name = "goal-round-driver";
export const inject = ["agents", "goals", "sessions"];

/** Keeps agents working on their goals, one round a turn. */
export function apply(ctx: Context): void {
  const drivers = new Map<SessionId, RoundDriver>();
  const driverOf = (agent: Agent): RoundDriver => {
    const driver = drivers.get(agent.id) ?? new RoundDriver(ctx, agent);
    drivers.set(agent.id, driver);
    return driver;
  };

  ctx.on("agent/created", ({ agent }) => {
    // A process that died has left its round waiting. The goal is disarmed now, so it would only cost an empty turn.
    for (const { id } of agent.inbox.nextTurn.filter(isRound)) agent.inbox.remove(id);
  });
  ctx.on("goal/changed", ({ agent }) => driverOf(agent).onGoalChanged());
  ctx.on("agent/status", ({ agent, status }) => status === "idle" && drivers.get(agent.id)?.onIdle());
  ctx.on("agent/inbox/inserted", ({ agent, message }) => drivers.get(agent.id)?.onInserted(message));
  ctx.on("session/event", (session, event) => drivers.get(session.id)?.onSessionEvent(event));
  ctx.on(
    "agent/pre-step",
    (step, next) => {
      const round = step.messages.find(isRound);
      return round ? driverOf(step.agent).admit(round, step, next) : next();
    },
    // Around all others, which may take long: the goal is looked at before and after them.
    { prepend: true },
  );
  ctx.on("agent/pending-work", ({ agent, waitUntil }) => {
    const run = drivers.get(agent.id)?.run;
    if (run) waitUntil(run);
  });
  ctx.on("agent/disposed", ({ agent }) => {
    const driver = drivers.get(agent.id);
    drivers.delete(agent.id);
    return driver?.stop();
  });
  ctx.effect(() => () => Promise.all(drivers.values().map((driver) => driver.stop())), "goal rounds");
}

function isRound({ source }: UserMessage): boolean {
  return source.kind === "goal";
}

import type { Agent } from "@quorvane-ai/kiv-agent";
import type { Context } from "@quorvane-ai/trellon";

/** Says why an answer is long in coming: a request failed and is sent again. Returns the way to stop. */
export function noteRetries(
  ctx: Context,
  agent: Agent,
  stderr: Pick<NodeJS.WritableStream, "write">,
): () => Promise<unknown> {
  let problem = "";
  let told = "";
  const stops = [
    ctx.on("agent/request-error", ({ agent: asker, failure }, next) => {
      if (asker === agent) problem = failure.message;
      return next();
    }),
    ctx.on("session/event", (session, { type }) => {
      if (session !== agent.session || type !== "llm/retry" || problem === told) return;
      stderr.write(`kiv: trying again, because: ${problem}\n`);
      told = problem;
    }),
  ];
  return () => Promise.all(stops.map((stop) => stop()));
}

import { type Agent, createNotice, leadsToRequest } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { isAppendSurfaceEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { deriveBrowserTimeZoneContext } from "./browser-time-zone.ts";
import { renderText } from "./time-text.ts";

export const name = "time-context";
export const inject = ["sessionProjections"];

/** Within a turn, the time is told no more often than this. */
const REFRESH_MS = 60_000;

interface LatestTimes {
  /** When the last message of any kind was entered. */
  readonly message?: number | null | undefined;
  /** When the time was last told. */
  readonly sample?: number | null | undefined;
}

const latestTimesProjection: ProjectionDefinition<LatestTimes> = {
  key: name,
  stateVersion: 1,
  stateSchema: Schema.object({ message: Schema.number(), sample: Schema.number() }).required(),
  init: () => ({}),
  apply(state, event) {
    if (!isAppendSurfaceEvent(event)) return state;
    const isSample = event.type === "user/message" && event.data.source.kind === name;
    return { ...state, message: event.time, ...(isSample && { sample: event.time }) };
  },
};

/** Tells models the time, and the time zone of the person who asks. */
export async function apply(ctx: Context): Promise<void> {
  const latestTimes = await ctx.sessionProjections.register(latestTimesProjection);
  ctx.on("agent/pre-step", async (event, next) => {
    const decision = await next();
    if (decision.kind === "reject" || !leadsToRequest(event, decision.messages)) return decision;
    const { agent, turn, step } = event;
    const now = Date.now();
    const { message, sample } = latestTimes.stateOf(agent.session);
    const previous = (step === 1 ? message : sample) ?? undefined;
    if (step > 1 && previous !== undefined && Math.abs(now - previous) < REFRESH_MS) return decision;

    const browser = deriveBrowserTimeZoneContext(requestMessages(agent, turn, decision.messages));
    const text = renderText({ now, turn, step, previous, browser });
    return { ...decision, messages: [...decision.messages, createNotice(name, text, text.split("\n")[0])] };
  });
}

/** The input of a turn so far, and what its next step is about to enter. */
function requestMessages({ session }: Agent, turn: number, proposed: readonly UserMessage[]): readonly UserMessage[] {
  const entered: UserMessage[] = [];
  for (let seq = session.seq - 1; seq >= 0; seq -= 1) {
    const event = session.eventAt(seq);
    if (event?.type === "user/message") entered.push(event.data);
    if (event?.type === "turn/start" && event.data.turn === turn) return [...entered.reverse(), ...proposed];
  }
  return proposed;
}

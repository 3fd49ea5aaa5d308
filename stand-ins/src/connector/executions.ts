/*
 * Runs one action at a time through a fixed path: the token and the connection are checked, then
 * the handler runs, then the outcome is recorded as an observation. External writes with an
 * idempotency key pass through `once`, which shares one result between repeats. Whatever is thrown
 * on the way is turned into a connector error, recorded under its code and thrown again.
 */
import { ChannelError } from "@plenvaro/channels/delivery";
import { ConnectAdapterError, type ExecuteOptions, isConnectAdapterError } from "@plenvaro/connect-adapter";
import { canonicalJson } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import { StandInError } from "../stand-in-error.ts";
import type { StandInConnections } from "./connections.ts";
import { type ObservationLog, summarizeInput } from "./observation-log.ts";
import type { RoleTokens } from "./role-tokens.ts";
import { type ActionContext, type ActionInput, serviceOf, type StandInAction } from "./world/action.ts";

interface ExecutionsOptions {
  clock: Clock;
  observations: ObservationLog;
  tokens: RoleTokens;
  connections: StandInConnections;
  /** How long a write isn't repeated under its key. */
  idempotencyWindowMs: number;
  contextNow(this: void): ActionContext;
}

interface Execution {
  at_ms: number;
  /** What was asked for. */
  call: string;
  /**
   * The promise itself is kept, so a repeat that comes while the first call is still running waits
   * for the same result.
   */
  data: Promise<unknown>;
}

/** Runs actions on the world, and notes what would have happened outside. */
export class Executions {
  private readonly options: ExecutionsOptions;
  private readonly byKey = new Map<string, Execution>();

  constructor(options: ExecutionsOptions) {
    this.options = options;
  }

  /** A repeated write isn't noted again, since nothing more would have happened. */
  async execute(action: StandInAction, input: ActionInput, options: ExecuteOptions): Promise<unknown> {
    const { tokens, connections, observations, contextNow } = this.options;
    const { id: action_id, category } = action;
    const observe = (status: string): void => {
      observations.record({ action_id, category, status, input: summarizeInput(input) });
    };
    const run = async (): Promise<unknown> => {
      const data = await action.handler(input, contextNow());
      observe("ok");
      return data;
    };
    try {
      // Both checks come before the key is looked up, so a repeat needs a valid token and
      // connection as well.
      tokens.assertMayRun(options.token, action);
      connections.assertUsable(serviceOf(action), options.connection);
      const { idempotency_key: key } = options;
      // Reads, and writes without a key, run anew each time.
      if (category !== "write_external" || key === undefined) return await run();
      // The action and its input together identify the call, so a key used again with other input
      // is a conflict and not a repeat.
      return await this.once(key, canonicalJson([action_id, input]), run);
    } catch (error) {
      const refusal = asConnectError(error);
      observe(refusal.code);
      throw refusal;
    }
  }

  /** What was refused may be tried again. */
  private once(key: string, call: string, run: () => Promise<unknown>): Promise<unknown> {
    const { clock, idempotencyWindowMs } = this.options;
    const at_ms = Date.parse(clock.now());
    const earlier = this.byKey.get(key);
    // With a window of 1000 ms, a repeat after 999 ms gets the earlier result, and one after 1000
    // ms runs again and replaces the entry.
    if (earlier && at_ms - earlier.at_ms < idempotencyWindowMs) {
      if (earlier.call === call) return earlier.data;
      throw new ConnectAdapterError("idempotency_conflict", "这个幂等键已经用在另一次操作上。");
    }
    const data = run();
    // Nothing is awaited between the start of the run and this line, so no other call with the
    // same key can slip in between.
    this.byKey.set(key, { at_ms, call, data });
    // Only forgets the key. The promise returned below still rejects for the caller.
    data.catch(() => this.byKey.delete(key));
    return data;
  }
}

/** The one error that the callers of a connector know. */
function asConnectError(thrown: unknown): ConnectAdapterError {
  if (isConnectAdapterError(thrown)) return thrown;
  if (thrown instanceof StandInError) return new ConnectAdapterError(thrown.code, thrown.message, thrown.details);
  // A search that no mailbox here understands.
  if (thrown instanceof ChannelError) return new ConnectAdapterError("invalid_input", thrown.message);
  return new ConnectAdapterError("internal", messageOf(thrown));
}

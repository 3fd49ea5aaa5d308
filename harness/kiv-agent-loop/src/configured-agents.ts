/*
 * Starts one configured agent through the factory, in one of three ways. Without a fixed identity
 * it creates a new session; with one that must exist it resumes; otherwise it tries to resume and
 * creates the session if none is stored. Before a fixed id is used, it waits until earlier holders
 * of that id are gone. Failures end in a log line and an event, not in a rejected promise for the
 * caller.
 */
import { type Agent, type AgentFactory, type AgentOptions, emitContained } from "@quorvane-ai/kiv-agent";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { type SessionMeta, SessionPersistenceNotFoundError } from "@quorvane-ai/kiv-session";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { agentOptionsOf, type ConfiguredAgent, exactIdentityOf, sessionMetaOf } from "./config.ts";

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** An agent of the configuration could not be started. */
    "agent-loop/config-start-failed"(failure: { readonly sessionId: SessionId; readonly error: unknown }): unknown;
  }
}

/** Where configured agents start. They don't once `ended` has fired. */
export interface StartSite {
  readonly ctx: Context;
  readonly factory: AgentFactory;
  readonly ended: AbortSignal;
}

/** Starts an agent of the configuration. A failure is reported, and keeps nothing else from starting. */
export async function startConfiguredAgent(site: StartSite, configured: ConfiguredAgent): Promise<void> {
  const identity = exactIdentityOf(configured);
  const id = identity?.id ?? SessionId(randomUUID());
  const agentOptions = agentOptionsOf(configured);
  const meta = sessionMetaOf(configured);
  const action = identity === undefined ? "create" : identity.mustExist ? "resume" : "restore";
  try {
    if (identity === undefined) await site.factory.create(site.ctx, { sessionId: id, meta, agentOptions });
    else if (identity.mustExist) await resumeConfigured(site, id, agentOptions);
    else await restoreOrCreateConfigured(site, id, agentOptions, meta);
  } catch (error) {
    // Once the loop is ending, a start that breaks off is expected and not reported.
    if (!site.ended.aborted) reportConfiguredStartupFailure(site.ctx, configured.id, action, id, error);
  }
}

async function resumeConfigured({ ctx, factory, ended }: StartSite, id: SessionId, agentOptions: AgentOptions) {
  await waitForDrainingConfiguredIdentity(ctx, id, ended);
  // Runs while the agent is being published, before it is registered and announced, so others
  // don't meet it with the old model.
  const setup = (_: Context, agent: Agent): void => applyConfiguredRoute(agent, agentOptions);
  await factory.resume(ctx, { resumeSessionId: id, agentOptions, setup });
}

async function restoreOrCreateConfigured(
  site: StartSite,
  id: SessionId,
  agentOptions: AgentOptions,
  meta: SessionMeta,
): Promise<void> {
  const { ctx, factory, ended } = site;
  if (ctx.get("sessionPersistence") !== undefined) {
    try {
      await resumeConfigured(site, id, agentOptions);
      return;
    } catch (error) {
      // Only a missing session may lead to a new one. A corrupt or unreadable log has to surface,
      // not be covered by an empty session.
      if (ended.aborted || !(error instanceof SessionPersistenceNotFoundError)) throw error;
    }
  }
  // The id may have been taken again during the attempt to resume. Without persistence this is the
  // first wait.
  await waitForDrainingConfiguredIdentity(ctx, id, ended);
  await factory.create(ctx, { sessionId: id, meta, agentOptions });
}

/** Waits until the agent and the session that an earlier mount had under the id are gone. */
export async function waitForDrainingConfiguredIdentity(
  ctx: Context,
  id: SessionId,
  signal: AbortSignal,
): Promise<void> {
  // Both must be gone. They are disposed at different moments, so either event alone may come too
  // early.
  const isGone = (): boolean => ctx.agents.get(id) === undefined && ctx.sessions.get(id) === undefined;
  if (isGone()) return;
  const gone = Promise.withResolvers<void>();
  const check = (): void => {
    if (isGone()) gone.resolve();
  };
  const stops = [ctx.on("agent/disposed", check), ctx.on("session/disposed", check)];
  try {
    // Looks again with the listeners in place, so that an end just before them isn't missed.
    check();
    await waitFor(gone.promise, signal);
  } finally {
    await Promise.all(stops.map((stop) => stop()));
  }
}

/** Puts the configured model in the place of the one that a session used before. */
export function applyConfiguredRoute(agent: Agent, { provider, model, reasoningEffort }: AgentOptions): void {
  // Half a route selects nothing, and the session keeps its model.
  if (!provider || !model) return;
  const current = agent.model.current();
  const isSameRoute = current?.provider === provider && current.model === model;
  // An effort belongs to its model. If the session used the same route with "high" and none is
  // configured, "high" stays; on another route it is dropped.
  const effort = reasoningEffort ?? (isSameRoute ? current.reasoningEffort : undefined);
  agent.model.select({ provider, model, ...(effort !== undefined && { reasoningEffort: effort }) });
}

function reportConfiguredStartupFailure(
  ctx: Context,
  configId: string,
  action: string,
  sessionId: SessionId,
  error: unknown,
): void {
  const text = `agent "${configId}": config-driven ${action} of "${sessionId}" failed: ${errorChain(error)}`;
  // Passed as an argument, so that percent signs in an error message aren't taken for
  // placeholders.
  ctx.logger.warn("%s", text);
  const failure = { sessionId, error };
  emitContained(ctx, ["agent-loop/config-start-failed", failure], `agent "${configId}": config-start-failed`);
}

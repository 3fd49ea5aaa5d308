/*
 * Brings a child agent to life, either as a new one or from its stored log. Both ways work out a
 * blueprint, which says how the agent is published and how its context is prepared, and hand it to
 * the same routine. That routine takes a slot, publishes the agent, builds the activation within
 * the agent's setup, and undoes this if a step fails. The descriptor written for a new child holds
 * the requested route and the narrowed filter, the same fields a restoration works from.
 */
import type { Agent, AgentHandle, CreateAgentOptions } from "@quorvane-ai/kiv-agent";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { buildForkSeed, type Session, type SessionHeader, SessionId } from "@quorvane-ai/kiv-session";
import type { ToolFilter } from "@quorvane-ai/kiv-tools";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import type { Place } from "../activations/activation.ts";
import { LocalActivation } from "../activations/local-activation.ts";
import type { Trees } from "../activations/trees.ts";
import type { ChildOptions, LocalCreation, StartRequest } from "../provider.ts";
import { snapshotSubagentDescriptor, type SubagentDescriptor } from "../records/descriptor.ts";
import { applyChildComposition, childSessionMeta, narrowToolFilter } from "./composition.ts";
import { resolveChildAgentOptions, resolveChildDepth } from "./options.ts";
import { appendDelegatedPolicyOverrides, captureDelegatedPolicyOverrides } from "./policy.ts";
import { StructuredCapture } from "./structured-result.ts";

/** A child that has a log and isn't live. */
export interface StoredChild {
  readonly header: SessionHeader;
  readonly descriptor: SubagentDescriptor;
  readonly place: Place;
}

interface Blueprint {
  readonly place: Place;
  readonly toolFilter: ToolFilter | undefined;
  /**
   * It has to pass the setup on to the agent's creation, since the activation is built and
   * prepared in there.
   */
  readonly publish: (setup: NonNullable<CreateAgentOptions["setup"]>) => Promise<AgentHandle>;
  readonly prepare: (activation: LocalActivation) => Promise<void>;
}

/** Makes a new child, which has no task yet. */
export function createChild(
  trees: Trees,
  request: StartRequest,
  creation: LocalCreation,
  place: Place,
): Promise<LocalActivation> {
  const { parent, signal, cwd, outputSchema, agentOptions: requested } = request;
  const depth = resolveChildDepth(parent, request.maxDepth);
  const agentOptions = resolveChildAgentOptions(parent, requested, depth);
  const creator = trees.activationOf(parent);
  // A parent that isn't itself a local child hands down no filter, so the request's own one stands
  // alone.
  const inheritedFilter = creator instanceof LocalActivation ? creator.toolFilter : undefined;
  const toolFilter = narrowToolFilter(inheritedFilter, request.toolFilter);
  // Records the route as requested, not as resolved, so a restoration resolves it again. The
  // filter is stored already narrowed, so the creator isn't needed to work it out later.
  const descriptor = snapshotSubagentDescriptor({
    mode: place.delivery === "parent" ? "continuable" : "one-shot",
    provider: request.provider,
    label: request.label,
    agentProvider: requested?.provider,
    agentModel: requested?.model,
    agentReasoningEffort: requested?.reasoningEffort,
    persona: request.persona,
    toolFilter,
  });
  // Comes before the slot is taken, so a failure here has none to give back.
  const session = prepareSession(trees, request, creation, depth);
  return materialize(trees, {
    place,
    toolFilter,
    publish: (setup) => trees.ownerCtx.agents.create({ session, agentOptions, signal, setup }),
    async prepare(activation) {
      const { agent } = activation;
      session.append("subagent/descriptor", descriptor);
      appendDelegatedPolicyOverrides(session, captureDelegatedPolicyOverrides(parent));
      // The change is logged only if the wanted directory differs from the one in force, which is
      // the service's answer or else the header's.
      if (cwd !== undefined && cwd !== (agent.ctx.get("workingDirectory")?.get(session) ?? session.header.cwd)) {
        session.append("working-directory/change", { cwd });
      }
      if (session.header.isSeeded) selectOwnModel(agent);
      await applyChildComposition(agent.ctx, parent, { ...request, toolFilter });
      // Set within the setup, so the activation can already consult it when deciding whether to
      // accept input.
      if (outputSchema !== undefined) activation.structured = new StructuredCapture(agent.ctx, outputSchema);
    },
  });
}

/** Brings a child back with its history, persona, tool filter and route. */
export function restoreChild(trees: Trees, stored: StoredChild, signal: AbortSignal): Promise<LocalActivation> {
  const { header, descriptor, place } = stored;
  const { root, ancestors } = place;
  // Options are resolved against the root, so the direct parent needn't be live. The depth is the
  // number of ancestors: a child with two of them gets 2.
  const agentOptions = resolveChildAgentOptions(root, requestedOptionsOf(descriptor), ancestors.length);
  return materialize(trees, {
    place,
    toolFilter: descriptor.toolFilter,
    publish: (setup) => trees.ownerCtx.agents.resume({ resumeSessionId: header.id, agentOptions, signal, setup }),
    async prepare({ agent }) {
      // The tree's rights may have been narrowed since: an old child must be no way around that.
      appendDelegatedPolicyOverrides(agent.session, captureDelegatedPolicyOverrides(root));
      await applyChildComposition(agent.ctx, root, { ...descriptor, agentPreset: header.agentPreset });
    },
  });
}

/** The activation is there before the agent is announced, so that listeners find the child in its tree. */
async function materialize(trees: Trees, { place, toolFilter, publish, prepare }: Blueprint): Promise<LocalActivation> {
  // Throws when the limit is reached, before anything has been published.
  const releaseSlot = trees.reserveSlot();
  const built = Promise.withResolvers<LocalActivation>();
  let activation: LocalActivation | undefined;
  // Promise.try turns a synchronous throw of publish into a rejection, which the catch below then
  // handles. The callback reads the very constant assigned here, so publish must not run the setup
  // synchronously.
  const handle: Promise<AgentHandle> = Promise.try(publish, (_: unknown, agent: Agent) => {
    activation = new LocalActivation(trees, { agent, handle, toolFilter }, place, releaseSlot);
    built.resolve(activation);
    return prepare(activation);
  });
  try {
    // This must be awaited first. The other promise never rejects, so waiting for it would hang if
    // publishing failed before the setup ran. It also resolves before the preparation is done.
    await handle;
    return await built.promise;
  } catch (error) {
    // There is no activation if publishing failed before the setup, so the slot is released here
    // as well. A second release does no harm.
    await activation?.dispose();
    releaseSlot();
    throw error;
  }
}

/**
 * A seed through event 4 carries 5 inherited events. The checks compare with undefined, so 0 is a
 * valid end too; without a seed, the spread adds nothing.
 */
function prepareSession(trees: Trees, request: StartRequest, { seedThrough }: LocalCreation, depth: number): Session {
  const { parent, agentPreset } = request;
  const meta = childSessionMeta(parent, depth, seedThrough !== undefined, agentPreset);
  const seed = seedThrough !== undefined && {
    events: buildForkSeed(parent.session.snapshotEvents(), seedThrough),
    inheritedEventCount: seedThrough + 1,
  };
  return trees.ctx.sessions.prepare(SessionId(randomUUID()), { meta, ...seed });
}

/** The route that a seed has on record would win over the options. */
function selectOwnModel({ model: agentModel, options: { provider, model, reasoningEffort } }: Agent): void {
  // Needs both provider and model. With only one of them, no selection is made.
  if (provider && model) agentModel.select({ provider, model, ...(reasoningEffort && { reasoningEffort }) });
}

/**
 * Missing and empty values are left out altogether, so they don't appear as requested options.
 */
function requestedOptionsOf({ agentProvider, agentModel, agentReasoningEffort }: SubagentDescriptor): ChildOptions {
  return {
    ...(agentProvider && { provider: agentProvider }),
    ...(agentModel && { model: agentModel }),
    ...(agentReasoningEffort && { reasoningEffort: ReasoningEffortId(agentReasoningEffort) }),
  };
}

/*
 * Takes a start request to a running child, either a local one built here or one that an outside
 * back end runs. The child's place and name are settled first, then its working directory, and
 * then one of the two paths creates it, has it admitted and catalogs it in the parent's log. The
 * catalog fact comes late on purpose, since a log entry can't be taken back when a start fails.
 */
import { resolve } from "node:path";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { isChildName } from "@quorvane-ai/kiv-session-format";
import type {} from "@quorvane-ai/kiv-working-directory";
import type { Activation, Place } from "./activations/activation.ts";
import { ExternalActivation } from "./activations/external-activation.ts";
import type { Trees } from "./activations/trees.ts";
import { createChild } from "./child/build.ts";
import { submitMaterialized } from "./delivery.ts";
import { joinPath } from "./directory.ts";
import { SubagentError } from "./errors.ts";
import type { ExternalRun, LocalCreation, StartRequest, SubagentProvider, SubagentRun } from "./provider.ts";
import { appendCatalogFact, type CatalogEntry } from "./records/catalog.ts";

/** Starts a child. A start that fails leaves no activation, no slot and no name behind. */
export async function startChild(
  trees: Trees,
  provider: SubagentProvider,
  request: StartRequest,
  signal: AbortSignal,
): Promise<SubagentRun> {
  const place = placeFor(trees, request);
  // This must stay ahead of the first await. Two starts with the same name would otherwise both
  // find it free.
  const releaseName = reserveName(trees, request);
  try {
    const resolved = { ...request, signal, cwd: await workingDirectoryFor(trees, request, signal) };
    const activation = provider.prepareContinuable
      ? await startLocal(trees, resolved, await provider.prepareContinuable(resolved), place)
      : await startExternal(trees, resolved, provider as Required<SubagentProvider>, place);
    // The caller's own signal is used here, while the start itself runs under the signal
    // parameter.
    if (request.delivery === "caller") disposeOnAbort(trees, activation, request.signal);
    const { childId, address, result } = activation;
    return { childId, address, result, dispose: () => activation.dispose() };
  } finally {
    // By now a successful start has its name in the parent's catalog, which keeps it taken. After
    // a failure the name is free again.
    releaseName();
  }
}

async function startLocal(
  trees: Trees,
  request: StartRequest,
  creation: LocalCreation,
  place: Place,
): Promise<Activation> {
  const { parent, prompt, signal } = request;
  const activation = await createChild(trees, request, creation, place);
  const { id, createdAt } = activation.agent.session.header;
  await submitMaterialized(trees, activation, prompt, {
    signal,
    delivery: "queue",
    source: { kind: "subagent-prompt", senderSessionId: parent.id },
    authorize: () => trees.assertAdmitting(parent),
    // Cataloging waits until the prompt is accepted, so a child whose first prompt is refused
    // never shows up among the parent's children.
    onAccepted: () => catalog(request, { id, createdAt, mode: "continuable" }),
  });
  return activation;
}

async function startExternal(
  trees: Trees,
  request: StartRequest,
  provider: Required<Pick<SubagentProvider, "start">>,
  place: Place,
): Promise<Activation> {
  const { parent, signal } = request;
  // Taken before the provider is called, so that a full house refuses the start before any outside
  // work begins.
  const releaseSlot = trees.reserveSlot();
  // The run outlives the call that starts it, so that call's signal reaches it only during the start.
  const controller = new AbortController();
  const abort = (): void => controller.abort(signal.reason);
  signal.addEventListener("abort", abort);
  let run: ExternalRun;
  try {
    // An abort that came earlier fires no event on the new listener, so it has to be looked for.
    signal.throwIfAborted();
    run = await provider.start({ ...request, signal: controller.signal });
  } catch (error) {
    // No activation exists yet to give the slot back. From the construction below on, the
    // activation holds the release.
    releaseSlot();
    throw error;
  } finally {
    signal.removeEventListener("abort", abort);
  }
  const activation = new ExternalActivation(trees, { run, controller }, place, releaseSlot);
  try {
    // The parent may have begun to drain, or the start may have been cancelled, while the provider
    // was working. There is no await from here to the catalog entry, so nothing can change in
    // between.
    trees.assertAdmitting(parent);
    signal.throwIfAborted();
    catalog(request, { id: run.id, createdAt: Date.now(), mode: "external" });
  } catch (error) {
    // A failed teardown is only warned of, so that the caller gets the error that caused the
    // rollback.
    await activation.dispose().catch((failure: unknown) => {
      trees.warn(`subagent "${run.id}" admission rollback failed: ${errorChain(failure)}`);
    });
    throw error;
  }
  activation.accept();
  return activation;
}

/**
 * For a child "b" of the root's child "a", the path is "a/b" and the ancestors are the root's id,
 * then that of "a". A parent without an activation starts a new path.
 */
function placeFor(trees: Trees, { parent, name, delivery }: StartRequest): Place {
  const creator = trees.activationOf(parent);
  return {
    root: trees.rootOf(parent),
    ancestors: [...(creator?.ancestors ?? []), parent.id],
    path: joinPath(creator ? creator.path : "", name),
    creatorAddress: trees.namesOf(parent).self,
    delivery,
  };
}

function reserveName(trees: Trees, { parent, name, delivery }: StartRequest): () => void {
  if (name === undefined) return () => {};
  if (delivery === "caller") {
    const message = "agent names require a cataloged child; caller-delivered external runs are not cataloged";
    throw new SubagentError(message, "UNSUPPORTED_CAPABILITY");
  }
  if (!isChildName(name)) {
    const rule = 'a lowercase letter, then up to 31 lowercase letters, digits or hyphens, and not "lead"';
    throw new SubagentError(`invalid agent name ${JSON.stringify(name)}: a name is ${rule}`, "INVALID_NAME");
  }
  // Names are unique per parent, so children of two different parents may share one. The set
  // covers starts under way, and the catalog covers children already made, live or not.
  const key = `${parent.id}/${name}`;
  if (trees.reservedNames.has(key) || trees.hooks.catalogOf(parent.session).some((child) => child.name === name)) {
    const advice = "send that agent a message, or choose another name";
    throw new SubagentError(`the agent name "${name}" is taken; ${advice}`, "DUPLICATE_NAME");
  }
  trees.reservedNames.add(key);
  return () => void trees.reservedNames.delete(key);
}

async function workingDirectoryFor(
  trees: Trees,
  { parent, cwd }: { readonly parent: Agent; readonly cwd?: string | undefined },
  signal: AbortSignal,
): Promise<string | undefined> {
  const directories = trees.ctx.get("workingDirectory");
  const current = directories?.get(parent.session) ?? parent.session.header.cwd;
  if (cwd === undefined) return current;
  // With the base "/work", a cwd of "src" becomes "/work/src" when there is no directory service,
  // and an absolute cwd stands as it is.
  const base = current ?? process.cwd();
  return directories?.directory(cwd, base, signal) ?? resolve(base, cwd);
}

function catalog({ parent, delivery, label, name }: StartRequest, child: CatalogEntry): void {
  if (delivery === "parent") appendCatalogFact(parent.session, { ...child, label, ...(name && { name }) });
}

function disposeOnAbort(trees: Trees, activation: Activation, signal: AbortSignal): void {
  const dispose = (): void => {
    activation.dispose().catch((error: unknown) => {
      trees.warn(`subagent "${activation.childId}" teardown failed: ${errorChain(error)}`);
    });
  };
  // A signal that is already aborted fires no more events, so the teardown is begun by hand.
  if (signal.aborted) dispose();
  signal.addEventListener("abort", dispose);
  // The result never rejects, so this chain needs no catch. Removing the listener keeps a
  // long-lived signal from holding on to finished children.
  void activation.result.then(() => signal.removeEventListener("abort", dispose));
}

/*
 * Gathers what is needed to rebuild a finished child from stored sessions: its header, its place
 * in the tree and its descriptor. The place is found by walking from the child up through its
 * creators until a session that is no subagent, which must be a live agent. Failures come out as
 * SubagentError with a code, while a cancelled read throws the signal's own reason.
 */
import type { SessionHeader, SessionId } from "@quorvane-ai/kiv-session";
import type { SessionObservation } from "@quorvane-ai/kiv-session-query";
import type { Place } from "../activations/activation.ts";
import { ROOT_NAME, type Trees } from "../activations/trees.ts";
import { childrenIn, joinPath } from "../directory.ts";
import { SubagentError } from "../errors.ts";
import { parseDescriptor, type SubagentDescriptor } from "../records/descriptor.ts";
import type { StoredChild } from "./build.ts";

/** Reads what it takes to restore a child. Fails unless its creators lead up to a live root. */
export async function readStoredChild(trees: Trees, childId: SessionId, signal: AbortSignal): Promise<StoredChild> {
  if (trees.ctx.get("sessionPersistence") === undefined) {
    throw new SubagentError(
      "a finished subagent can't be restored: nothing stores sessions",
      "PERSISTENCE_UNAVAILABLE",
    );
  }
  // The observation is released on every way out, so the descriptor has to be read from it before
  // this function returns.
  using observation = await observeContinuation(trees, childId, signal);
  const { header } = observation;
  const place = await resolvePlace(trees, header, signal);
  return { header, place, descriptor: continuableDescriptor(observation) };
}

async function observeContinuation(trees: Trees, id: SessionId, signal: AbortSignal): Promise<SessionObservation> {
  const query = trees.ctx.get("sessionQuery");
  if (query === undefined) {
    throw new SubagentError("restoring a subagent requires the sessionQuery service", "CONTINUATION_UNAVAILABLE");
  }
  try {
    // The await matters: without it a rejection would pass by the catch below.
    return await query.observeSession(id, { signal });
  } catch (cause) {
    signal.throwIfAborted();
    throw unavailable(id, cause);
  }
}

function continuableDescriptor({ header, events, inheritedEventCount }: SessionObservation): SubagentDescriptor {
  // The log may begin with inherited events. Skipping them keeps a descriptor that came from
  // elsewhere from passing for the child's own.
  const event = events.slice(inheritedEventCount).find(({ type }) => type === "subagent/descriptor");
  try {
    // Thrown inside the try, so that this reason becomes the cause of the "unavailable" error.
    if (event?.type !== "subagent/descriptor") throw new Error("its log holds no descriptor");
    const descriptor = parseDescriptor(event);
    if (descriptor.mode !== "continuable") throw new Error("it was made to run once");
    return descriptor;
  } catch (cause) {
    throw unavailable(header.id, cause);
  }
}

/** A header only claims a parent. Each creator on the way up has to know the child too. */
async function resolvePlace(trees: Trees, child: SessionHeader, signal: AbortSignal): Promise<Place> {
  const stranger = (): SubagentError =>
    new SubagentError(`agent "${child.id}" is not a member of a live subagent tree`, "UNAUTHORIZED");
  const ancestors: SessionId[] = [];
  const names: (string | undefined)[] = [];
  let header = child;
  // For a child "b" made by "a" under the root, the walk ends with the ancestors [root, a] and the
  // names ["a", "b"]. That gives the creator path "a" and the child's path "a/b".
  while (header.origin === "subagent") {
    const { id, parentSession } = header;
    // A parent seen before means that the headers form a loop, which would never reach a root.
    if (parentSession === undefined || ancestors.includes(parentSession)) throw stranger();
    using creator = await observeContinuation(trees, parentSession, signal);
    const entry = childrenIn(creator).find((candidate) => candidate.id === id);
    if (entry === undefined) throw stranger();
    ancestors.unshift(parentSession);
    names.unshift(entry.name);
    header = creator.header;
  }
  const root = trees.ctx.agents.get(header.id);
  // No ancestors means that the session asked for was not a subagent at all.
  if (root === undefined || ancestors.length === 0) throw stranger();
  const creatorPath = names.slice(0, -1).reduce(joinPath, "");
  // A direct child of the root has an empty creator path. If a creator on the way has no name, the
  // path is undefined and the creator's session id serves as the address.
  const creatorAddress = creatorPath === "" ? ROOT_NAME : (creatorPath ?? ancestors.at(-1) ?? root.id);
  return { root, ancestors, path: joinPath(creatorPath, names.at(-1)), creatorAddress, delivery: "parent" };
}

function unavailable(id: SessionId, cause: unknown): SubagentError {
  return new SubagentError(`subagent "${id}" is unavailable`, "NOT_RESUMABLE", { cause });
}

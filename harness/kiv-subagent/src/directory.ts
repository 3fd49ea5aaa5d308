/*
 * Lists the members of a subagent tree and finds them by name, path or session id. Each session's
 * catalog of children comes from a projection of its log, and the deeper lookups repeat that read
 * level by level. An unreadable log below the root costs a full listing one branch, whereas a
 * lookup by path fails with it.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { isChildName } from "@quorvane-ai/kiv-session-format";
import type { SessionObservation } from "@quorvane-ai/kiv-session-query";
import type { Context } from "@quorvane-ai/trellon";
import { ROOT_NAME } from "./activations/trees.ts";
import { SubagentError } from "./errors.ts";
import type { CatalogEntry } from "./records/catalog.ts";

export type Descendant = CatalogEntry &
  (
    | { readonly kind: "child"; readonly path?: string }
    /** Its log can't be read, so it is no member. */
    | { readonly kind: "diagnostic"; readonly reason: string }
  );

/** The root's path is empty. Below a member without a name nobody has a path. */
export function joinPath(parentPath: string | undefined, name: string | undefined): string | undefined {
  // joinPath("", "a") gives "a", and joinPath("a", "b") gives "a/b". An undefined parent path
  // stays undefined all the way down.
  if (parentPath === undefined || name === undefined) return undefined;
  return parentPath === "" ? name : `${parentPath}/${name}`;
}

export function childrenIn({ projections }: SessionObservation): readonly CatalogEntry[] {
  // An empty catalog means no children. A missing one means that the projection isn't there, which
  // must not look like an empty tree.
  const entries = projections?.values.subagentCatalog as readonly CatalogEntry[] | undefined;
  if (entries !== undefined) return entries;
  const message = "listing subagents requires the registered subagentCatalog projection";
  throw new SubagentError(message, "SUBAGENT_CONTROL_PROJECTIONS_UNAVAILABLE");
}

export async function listChildren(
  ctx: Context,
  parentId: SessionId,
  signal?: AbortSignal,
): Promise<readonly CatalogEntry[]> {
  const query = ctx.get("sessionQuery");
  if (query === undefined) {
    const message = "listing subagents requires the sessionQuery service (load @quorvane-ai/kiv-session-query)";
    throw new SubagentError(message, "SUBAGENT_CONTROL_QUERY_UNAVAILABLE");
  }
  using observation = await query.observeSession(parentId, signal && { signal });
  return childrenIn(observation);
}

export async function listDescendants(ctx: Context, rootId: SessionId, signal?: AbortSignal): Promise<Descendant[]> {
  const descendants: Descendant[] = [];
  // Logs that name each other must not be walked for ever.
  const seen = new Set([rootId]);
  const visit = async (entry: CatalogEntry, parentPath: string | undefined): Promise<void> => {
    if (seen.has(entry.id)) return;
    // Marked before its children are read, so an entry is listed once, under the first path that
    // reaches it.
    seen.add(entry.id);
    let children: readonly CatalogEntry[];
    try {
      // An external child is listed as a leaf, and no log is read for it.
      children = entry.mode === "external" ? [] : await listChildren(ctx, entry.id, signal);
    } catch (error) {
      // Cancelling ends the whole listing. Any other failure becomes a diagnostic entry, and the
      // walk goes on with the next sibling.
      signal?.throwIfAborted();
      descendants.push({ ...entry, kind: "diagnostic", reason: errorChain(error) });
      return;
    }
    const path = joinPath(parentPath, entry.name);
    // A parent goes in before its children, and each visit is awaited in turn, so the result is
    // depth first in catalog order.
    descendants.push({ ...entry, kind: "child", ...(path !== undefined && { path }) });
    for (const child of children) await visit(child, path);
  };
  // Reading the root's own catalog is not guarded: if that fails, the whole call fails.
  for (const entry of await listChildren(ctx, rootId, signal)) await visit(entry, "");
  return descendants;
}

export async function resolveAgentPath(
  ctx: Context,
  rootId: SessionId,
  path: string,
  signal?: AbortSignal,
): Promise<SessionId | undefined> {
  // "a/b" takes two reads: "a" is sought among the root's children, then "b" among those of "a".
  const segments = path.split("/");
  if (!segments.every(isChildName)) return undefined;
  let reached: CatalogEntry | undefined;
  for (const segment of segments) {
    // Tested only before going a level deeper, so the last name on the path may belong to a child
    // of any mode.
    if (reached && reached.mode !== "continuable" && reached.mode !== "one-shot") return undefined;
    const children = await listChildren(ctx, reached?.id ?? rootId, signal);
    reached = children.find(({ name }) => name === segment);
    if (reached === undefined) return undefined;
  }
  return reached?.id;
}

export async function resolveName(
  ctx: Context,
  rootId: SessionId,
  name: string,
  signal?: AbortSignal,
): Promise<SessionId> {
  if (name === ROOT_NAME || name === rootId) return rootId;
  // A path wins over an id, and the costly walk of the whole tree runs only when no path matches.
  // Diagnostic entries are passed over, so an unreadable child can't be named by its id.
  const id =
    (await resolveAgentPath(ctx, rootId, name, signal)) ??
    (await listDescendants(ctx, rootId, signal)).find((entry) => entry.kind === "child" && entry.id === name)?.id;
  if (id !== undefined) return id;
  const advice = `use "${ROOT_NAME}", a path of names from the root such as "parent/child", or a session id`;
  throw new SubagentError(`no agent ${JSON.stringify(name)} is in this tree; ${advice}`, "MEMBER_NOT_FOUND");
}

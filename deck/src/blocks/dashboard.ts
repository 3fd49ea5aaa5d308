/*
 * Turns a role into the sections of its dashboard, and a block's id into its computed figures. The
 * two are separate calls: assembling a view only reads the state of the sources, and no query runs
 * until a block is computed.
 */
import { validatePayload } from "./components.ts";
import type { DataSourceId } from "./data-sources.ts";
import type { Payload } from "./payloads.ts";
import { runQuery } from "./queries/registry.ts";
import { isConnected, type QueryContext } from "./query-context.ts";
import { type DataSourceStatus, sourceStatus } from "./source-status.ts";
import type { BlockDef } from "./views/block.ts";
import { blockDef, blocksForRole } from "./views/views.ts";
import type { DeckRange } from "./windows.ts";

/** The blocks of one source, under that source's state. */
export interface ViewSection extends Omit<DataSourceStatus, "id"> {
  source: DataSourceId;
  blocks: BlockDef[];
}

export type ComputedBlock = { block: BlockDef; range: DeckRange } & (
  | { status: "ok"; payload: Payload }
  | { status: "not_connected" }
);

/** The sections stand in the order in which their sources first appear in the role's view. */
export function assembleView(roleId: string, ctx: Pick<QueryContext, "sources">): ViewSection[] {
  const blocksBySource = Map.groupBy(blocksForRole(roleId), ({ source }) => source);
  return [...blocksBySource].map(([source, blocks]) => {
    // The id is taken out because the section carries it as `source`.
    const { id: _, ...state } = sourceStatus(source, isConnected(ctx, source));
    // A note from the context is spread after the general state and so replaces that state's own
    // note. `via` is passed on only while the source isn't connected.
    const { note, via } = ctx.sources.find(({ id }) => id === source) ?? {};
    return {
      source,
      ...state,
      ...(note !== undefined && { note }),
      ...(via !== undefined && !state.connected && { via }),
      blocks,
    };
  });
}

export function computeBlock(id: string, ctx: QueryContext, range: DeckRange): ComputedBlock {
  const block = blockDef(id);
  const result = runQuery(block.query, ctx, range);
  // Any result other than "ok" is reported as not connected, and validation is skipped as there is
  // no payload.
  if (result.status !== "ok") return { block, range, status: "not_connected" };
  validatePayload(block.component, result.data);
  return { block, range, status: "ok", payload: result.data };
}

/*
 * Answers the owner's two reading tools. A call must carry the owner role, then its name picks the
 * reading, and the result is cut down to names and states. Sources may answer at once or later.
 * Missing positions or a missing directory become an error result, and so does a source that
 * throws.
 */
import type { Actor } from "@plenvaro/contracts";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { messageOf } from "@quorvane-ai/kiv-error";
import { OWNER_CONNECTIONS_TOOL, OWNER_POSITIONS_TOOL } from "./owner-tool-names.ts";
import { positionsAnswer, type PositionRow } from "./positions-answer.ts";

/** Nothing while it isn't ready. */
type Reading<Value> = Value | undefined | Promise<Value | undefined>;

export interface ConnectionReaders {
  directory(): Reading<readonly DirectoryEntry[]>;
  /** The connections that these roles need and the brand doesn't have. */
  gaps(role_ids: string[]): Reading<readonly ConnectionGap[]>;
}

export interface DirectoryEntry {
  name: { zh: string };
  /** Any but "not_connected" and "error" means that it works. */
  state: string;
  state_detail?: string;
}

export interface ConnectionGap {
  name: { zh: string };
  required: boolean;
  needed_by: readonly string[];
}

export interface OwnerToolOptions extends ConnectionReaders {
  positions(actor: Actor): Reading<readonly PositionRow[]>;
  activeRoleIds(): string[];
}

/** It never throws. */
export type OwnerToolExecutor = (call: { name: string; request: { actor: Actor } }) => Promise<ToolResult>;

export function createOwnerToolExecutor(options: OwnerToolOptions): OwnerToolExecutor {
  async function readPositions(actor: Actor): Promise<ToolResult> {
    const rows = await options.positions(actor);
    // An empty list is truthy, so a brand without positions still gets an "ok" answer. Only
    // undefined means not ready.
    return rows ? { status: "ok", data: positionsAnswer(rows) } : failed("岗位还没装好，稍后再试");
  }

  async function readConnections(): Promise<ToolResult> {
    const directory = await options.directory();
    if (!directory) return failed("连接目录还没装好，稍后再试");
    // Unlike a missing directory, missing gaps count as none, so the answer still lists what is
    // connected.
    const gaps = (await options.gaps(options.activeRoleIds())) ?? [];
    // A connection in error stays in this list, with its note. Only "not_connected" is dropped.
    const connected = directory.filter(({ state }) => state !== "not_connected").map(connectionOf);
    const missing = gaps.map(({ name, required, needed_by }) => ({
      name: name.zh,
      required,
      needed_by: [...needed_by],
    }));
    return { status: "ok", data: { connected, missing } };
  }

  return async ({ name, request: { actor } }) => {
    // What counts is the role that the actor carries in this call. An owner acting under another
    // role is blocked too.
    if (actor.role_id !== OWNER_ROLE_ID) {
      return { status: "blocked", reason: "只有「公司设置与授权」这条职责能看全部岗位与连接" };
    }
    // Cuts up to the first dot: "x.list_positions" gives "list_positions". Without a dot `indexOf`
    // gives -1, the slice starts at 0 and the name stays whole.
    const tool = name.slice(name.indexOf(".") + 1);
    try {
      // The `await` is needed here: without it, a rejected reading would bypass the catch below
      // and reach the caller as a rejection.
      if (tool === OWNER_POSITIONS_TOOL) return await readPositions(actor);
      if (tool === OWNER_CONNECTIONS_TOOL) return await readConnections();
      return failed(`unsupported_tool：这个进程没接「${name}」。`);
    } catch (error) {
      return failed(`没读到：${messageOf(error)}`);
    }
  };
}

function connectionOf({ name, state, state_detail }: DirectoryEntry) {
  if (state !== "error") return { name: name.zh, state: "connected" };
  // With `||`, an empty detail gets the general note as well, not only a missing one.
  return { name: name.zh, state, note: state_detail || "这条连接出错了" };
}

function failed(reason: string): ToolResult {
  return { status: "error", reason };
}

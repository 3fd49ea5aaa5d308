import type { MatterPhase } from "@plenvaro/api";
import { cutCharacters } from "@plenvaro/contracts/text";
import { matterRunStateOf, type MatterEvent } from "@plenvaro/work";
import { isStoppedLine } from "../../runs/index.ts";

const LONGEST_REASON = 60;
/** How an agent says that it could not do the work, where nothing recorded a block. */
const STUCK_WORDS = ["没连接", "还没连", "未连接", "没有权限", "卡住了", "做不了"];

export interface RunState {
  running?: boolean;
  last?: { outcome: "completed" | "failed" | "stopped"; text: string };
  /** The connections that the last run lacked. */
  missing?: string[];
  blocked?: { reason: string; connections: string[] };
  /** False where every block is recorded, so that the agent's words need not be searched for one. */
  legacy?: boolean;
}

/** No `last` while the latest run has told nothing. */
export function runStateOf(timeline: readonly MatterEvent[]): RunState {
  const { run_id, last, blocked } = matterRunStateOf(timeline);
  const lines = timeline.filter((line) => line.run_id === run_id && run_id !== undefined);
  const failure = last === "failed" ? lines.findLast(({ failed }) => failed) : undefined;
  const stop = lines.findLast(({ kind, text }) => kind === "status" && isStoppedLine(text));
  const end = failure ?? stop ?? lines.findLast((line) => line.kind === "agent_message" || line.blocked);
  if (!end) return {};
  const outcome = failure ? "failed" : stop ? "stopped" : "completed";
  return { legacy: false, last: { outcome, text: end.text }, ...(blocked && { blocked: blockOf(blocked) }) };
}

function blockOf({ reason, connections }: NonNullable<MatterEvent["blocked"]>): NonNullable<RunState["blocked"]> {
  return {
    reason: typeof reason === "string" ? reason : "",
    connections: Array.isArray(connections) ? connections.filter((name) => typeof name === "string") : [],
  };
}

/** The column of a position's board in which an open matter stands. `cards` counts its open cards. */
export function openMatterPhase(state: RunState | undefined, cards: number): MatterPhase {
  if (!state?.last || state.running) return { group: "doing" };
  const { last, blocked, missing = [], legacy = true } = state;
  if (blocked) return { group: "stuck", stuck_reason: blockReason(blocked, missing) };
  if (last.outcome !== "completed" || (legacy && STUCK_WORDS.some((word) => last.text.includes(word)))) {
    const said = cutCharacters(last.text.trim(), LONGEST_REASON) || "这次没做成";
    return { group: "stuck", stuck_reason: missing.length > 0 ? `缺${missing.join("、")}连接` : said };
  }
  return cards > 0 ? { group: "doing" } : { group: "done", result_ready: true };
}

function blockReason({ reason, connections }: NonNullable<RunState["blocked"]>, missing: string[]): string {
  if (reason === "needs_setup") return `缺${connections.join("、") || "一步设置"}`;
  const names = (connections.length > 0 ? connections : missing).join("、");
  return reason === "missing_credential" ? `${names}缺凭据` : `缺${names}连接`;
}

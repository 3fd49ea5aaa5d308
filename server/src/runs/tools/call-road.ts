import type { ApprovalItem } from "@plenvaro/contracts";
import { bareToolName, type ToolCall, type ToolResult } from "@plenvaro/contracts/runs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { LIVE_CARD_STATES, outwardRetryOf } from "../../cards/index.ts";
import { hookCallOf, settledResult } from "../direct-ask/in-runs.ts";
import { withLack } from "../ending/setup-asks.ts";
import type { LiveRun } from "../live/live-run.ts";
import { attachCard } from "../live/matter-lines.ts";

const HANDED_BACK = "对外文字检查没过，交回 AI 重写";

/** The one road of every call that a run makes: to a feature's tool, to stage a change or to draft a reply. */
export async function passCall(
  run: LiveRun,
  call: ToolCall,
  execute: (call: ToolCall) => Promise<ToolResult>,
): Promise<ToolResult> {
  if (run.signal.aborted) return { status: "blocked", reason: "运行被停下了，这次调用没有执行。" };
  if (run.host.brand.server.roles.assignments.get(run.actor.assignment_id)?.revoked_at) {
    return { status: "blocked", reason: "not_permitted：这个岗位已经撤掉了，这次什么都没做。" };
  }
  const asked = hookCallOf(run, call);
  const result = run.host.directAsk.before(asked) ?? (await execute(call));
  if (result.status !== "ok") return result;
  run.block = withLack(run.block, result.data);
  const cards = cardsMadeIn(run, result.data);
  const handedBack = await outwardRetryFor(run, call, cards);
  for (const { id } of cards) {
    const card = run.host.brand.cards.require(id);
    if (LIVE_CARD_STATES.has(card.state)) attachCard(run, card);
  }
  if (handedBack) return handedBack;
  const settled = await settledResult(
    run,
    asked,
    result,
    cards.map(({ id }) => id),
  );
  const tool = bareToolName(call.name);
  run.partial.hostTool({ tool, input: call.input, ...settled });
  run.replyActions.note(tool, call.input, settled, run.actor.assignment_id);
  return settled;
}

/**
 * The cards that a result names and this run has made, which their `evidence.run_id` says. A tool that lists somebody's
 * cards names them too, and nothing may be done to those.
 */
function cardsMadeIn({ id: run_id, host }: LiveRun, data: unknown): ApprovalItem[] {
  if (!isRecord(data)) return [];
  const { cards } = host.brand;
  const holders = [data, ...Object.values(data).flat()].filter(isRecord);
  const named = holders.flatMap(({ approval_item_id, approval_item_ids, change_id }) => [
    approval_item_id,
    ...(Array.isArray(approval_item_ids) ? approval_item_ids : []),
    typeof change_id === "string" && cards.getChange(change_id)?.approval_item_id,
  ]);
  return [...new Set(named)]
    .flatMap((id) => (typeof id === "string" && cards.get(id)) || [])
    .filter(({ evidence }) => evidence.run_id === run_id);
}

/** Takes back the cards whose text failed the outward check, once for each tool. After that they go to a person. */
async function outwardRetryFor(run: LiveRun, call: ToolCall, made: ApprovalItem[]): Promise<ToolResult | undefined> {
  const { cards, server } = run.host.brand;
  const tool = bareToolName(call.name);
  const retry = outwardRetryOf(made);
  if (!retry || run.retriedTools.has(tool)) return undefined;
  run.retriedTools.add(tool);
  for (const id of retry.ids) {
    await cards.expireNow(id, HANDED_BACK).catch((error: unknown) => server.report(`taking back ${id}`, error));
  }
  return { status: "error", reason: retry.message };
}

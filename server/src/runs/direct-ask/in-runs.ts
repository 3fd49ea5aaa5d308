/*
 * Builds the direct-ask gate for a brand and passes a live run's tool results through it. The gate
 * gets the brand's cards and clock, and its notes go to the matter's timeline. A tool call is
 * first turned into a HookCall, which carries the run's state; settledResult then uses it once the
 * tool has succeeded.
 */
import { membersOf } from "@plenvaro/contracts/cards";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Work } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import type { LiveRun } from "../live/live-run.ts";
import { runPort } from "../run-parts.ts";
import { createDirectAsk, type DirectAsk, type HookCall } from "./create-direct-ask.ts";
import { createMatterNotes, isLastWord } from "./matter-notes.ts";
import { DRAFT_TOOL } from "./words/action-kinds.ts";

// What joins the gate to a brand and to its live runs.

type Success = Extract<ToolResult, { status: "ok" }>;

export function directAskOf(brand: Brand, work: Work): DirectAsk {
  const { server } = brand;
  return createDirectAsk({
    approvals: brand.cards,
    applyNow: (id) => brand.cards.applyNow(id),
    withdraw: brand.cards.withdraw,
    holdCard: runPort(brand, "holdCard"),
    notes: createMatterNotes(work),
    now: () => brand.clock.now(),
    report: (error) => server.report("settling a card that was asked for", error),
  });
}

export function hookCallOf(run: LiveRun, { name, input, request }: ToolCall): HookCall {
  // Worked out at each call, so a stop or a new message that comes while the tool is working still
  // counts.
  const isOvertaken = (): boolean =>
    run.signal.aborted || run.steering.pending() > 0 || !isLastWord(run.host.work, request);
  const { cardIds, facts, hasReadOutside } = run;
  // The ids are copied, so cards added to the run later don't turn up among the earlier ones.
  return { name, input, run: { request, earlier_cards: [...cardIds], facts, hasReadOutside, isOvertaken } };
}

/** The result with what became of its cards, if the person asked for the action. */
export async function settledResult(
  { host }: LiveRun,
  call: HookCall,
  result: Success,
  card_ids: readonly string[],
): Promise<Success> {
  const [first] = card_ids;
  if (first === undefined) return result;
  let settled: ToolResult | undefined;
  if (call.name === DRAFT_TOOL) {
    // Only the first card is settled here, and the answer is plain text, so it is added to the
    // tool's own data as direct.
    const direct = await host.directAsk.afterDraft(call.run, first, call.input ?? {});
    if (direct !== undefined) settled = { status: "ok", data: { ...membersOf(result.data), direct } };
  } else {
    settled = await host.directAsk.after(call, result, card_ids);
  }
  // Where the gate changed nothing, the tool's result stands as it was.
  if (settled?.status !== "ok") return result;
  // The state that the tool gave is that from before.
  const data = membersOf(settled.data);
  // A state of "pending" may be outdated once the card is settled, so it is read again from the
  // first card. Data without a state gets none.
  return data.state === undefined
    ? settled
    : { status: "ok", data: { ...data, state: host.brand.cards.get(first)?.state } };
}

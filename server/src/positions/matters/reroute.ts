/*
 * Moves a matter from one duty to another, either directly or when a route choice card has been
 * decided. Both ways end in the same move: check that the person may take the matter, save its new
 * placement, log it, close the open choice cards, stop the live run and, if wanted, start a new
 * one. The card's way first sorts out the cases in which nothing should happen, because the direct
 * way throws there.
 */
import { ApiError, type MatterMove, type MovedMatter } from "@plenvaro/api";
import { MANDATE_DECIDER, OPEN_APPROVAL_STATES, type ApprovalItem, type ApprovalState } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { assertNotHandingOff, pendingReceiverOf, type Matter } from "@plenvaro/work";
import { runs } from "../../runs/feature.ts";
import { positionOf, samePositionSiblingDuties, type SiblingDuty } from "../position-of.ts";
import type { PositionsContext } from "../positions-context.ts";
import { lastRequestOf } from "./brief.ts";
import { requireDuty, ROUTE_CHOICE, routeChoiceKey } from "./duty-choice.ts";

const CHOSEN_STATES: ReadonlySet<ApprovalState> = new Set(["approved", "approved_edited", "applied"]);

/** Moves a matter to another of the person's duties. A run that is live under the former one is stopped. */
export async function reroute(
  context: PositionsContext,
  { matter_id, role_id: wanted, person_id, run = false }: MatterMove & { role_id: string },
): Promise<MovedMatter> {
  const { brand, chart, work, matters } = context;
  const before = matters.requireVisible({ workspace_id: brand.id, person_id }, matter_id);
  assertNotHandingOff(before);
  const refusal = refusalToMove(context, before, person_id);
  if (refusal) throw refusal;
  const { role_id, assignment_id } = requireDuty(dutiesFor(context, before, person_id), wanted);
  // Nothing is written, stopped or started when the duty stays the same, even with `run` set. Both
  // ids must match: the same role under another assignment is still a move.
  if (before.role_id === role_id && before.position_id === assignment_id) return { matter: before };

  // The former template id is taken out first. The new duty may have none, and spreading `before`
  // whole would then leave the matter filed under the old position.
  const { position_template_id: _former, ...unfiled } = before;
  const { position_id: filedUnder } = positionOf(chart, role_id, assignment_id);
  const placement = { role_id, position_id: assignment_id, ...(filedUnder && { position_template_id: filedUnder }) };
  work.store.putMatter({ ...unfiled, ...placement, updated_at: work.now() });
  const text = `改按「${chart.requireRole(role_id).name.zh}」来做`;
  work.appendEvent(matter_id, { kind: "status", text, actor: { kind: "person", id: person_id } });

  await closeRouteChoice(context, matter_id);
  const registry = brand.peek(runs);
  const live = await registry?.liveRun(matter_id);
  // The old run is stopped before a new one is asked for, so that two runs don't work on the
  // matter under different duties.
  if (live) await registry?.stopRun(live.run_id, "换了职责，这次运行停下了");
  const started = run
    ? await work.run(matter_id, { person_id, assignment_id, brief: lastRequestOf(work, before) })
    : {};
  return { matter: work.requireMatter(matter_id), ...started };
}

/** A card that no longer matches its matter or its person's duties ends without effect. */
export async function followRouteChoice(context: PositionsContext, card_id: string): Promise<void> {
  const card = context.brand.cards.get(card_id);
  if (card?.kind !== ROUTE_CHOICE || !CHOSEN_STATES.has(card.state)) return;
  const matter = context.work.getMatter(textOf(membersOf(card.payload).matter_id) ?? "");
  const role_id = chosenRoleOf(card);
  // After a move the matter has the chosen role, so following the same card again ends here and
  // starts no second run.
  if (!matter || role_id === undefined || role_id === matter.role_id) return;
  const decider = card.decision?.by === MANDATE_DECIDER ? undefined : card.decision?.by;
  // A decision by the mandate names no person, so the one the card was routed to stands in, and
  // after that the matter's first participant.
  const person_id = decider ?? card.routing.explicit ?? matter.context.participants[0];
  // `reroute` throws what `refusalToMove` gives. Asking here first lets the card end quietly
  // instead.
  if (person_id === undefined || pendingReceiverOf(matter) || refusalToMove(context, matter, person_id)) return;
  if (!context.chart.activeAssignments(person_id).some((assignment) => assignment.role_id === role_id)) return;
  await reroute(context, { matter_id: matter.id, role_id, person_id, run: true });
}

/** Whoever only takes part would take the matter from its holder, who alone may hand it over. */
function refusalToMove({ brand }: PositionsContext, matter: Matter, person_id: string): ApiError | undefined {
  if (matter.status === "closed") return new ApiError("conflict", "这件事已经结束了，先重新打开再换职责");
  const held = brand.server.roles.assignments.get(matter.position_id ?? "");
  // The move is open to the person when the matter's assignment is not found, has been revoked or
  // is their own.
  if (!held || held.revoked_at !== undefined || held.person_id === person_id) return undefined;
  return new ApiError("forbidden", "这件事在同事的岗位里，要换到你这里，请对方交给你");
}

/**
 * An option picked in the decision wins over one in the edited payload, and the first candidate is
 * the fallback. With candidates "a" and "b" and a plain approval, the result is "a".
 */
function chosenRoleOf({ decision, payload }: ApprovalItem): string | undefined {
  const { candidates } = membersOf(payload);
  return (
    decision?.selected_option_id ??
    textOf(membersOf(decision?.edited_payload).selected_option_id) ??
    textOf(membersOf(Array.isArray(candidates) ? candidates[0] : undefined).role_id)
  );
}

/** Those of the matter's own position first, since a person may hold one role in two positions. */
function dutiesFor({ chart, brand }: PositionsContext, matter: Matter, person_id: string): SiblingDuty[] {
  const own = chart.activeAssignments(person_id);
  const all = own.map(({ id, role_id }) => ({ assignment_id: id, role_id }));
  const present = all.find(({ assignment_id }) => assignment_id === matter.position_id);
  // A matter outside the person's active assignments gives no position to prefer, so the duties
  // keep the chart's order.
  if (!present) return all;
  const lookup = {
    positionOf: (role_id: string, assignment_id: string) => positionOf(chart, role_id, assignment_id).position_id,
    assignmentsOf: () => own,
  };
  return [...samePositionSiblingDuties(lookup, { ...present, person_id, workspace_id: brand.id }), ...all];
}

async function closeRouteChoice({ brand: { cards } }: PositionsContext, matter_id: string): Promise<void> {
  // Every open card under the matter's key is ended, not just the first. Cards in other states
  // stay as they are.
  for (const { id } of cards.list({ dedupe_key: routeChoiceKey(matter_id), state: OPEN_APPROVAL_STATES })) {
    await cards.expireNow(id, "这件事已经选好职责了");
  }
}

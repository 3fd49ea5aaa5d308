/*
 * Gives a person's assistant its way to that person's positions: listing them, opening work in
 * them, following progress and running the work tools. The desk binds the context once and passes
 * the calls on to helpers. Whose positions they are comes with the call, so one desk serves many
 * people and keeps no state about them.
 */
import type { Actor } from "@plenvaro/contracts";
import type { FanoutPosition } from "@plenvaro/roles";
import type { AssistantPorts, Position, WorkRequest } from "../../assistant/ports.ts";
import { ownDuties, type HeldPosition } from "../held-positions.ts";
import { openMattersOf } from "../matters/board.ts";
import type { PositionsContext } from "../positions-context.ts";
import { handOver, handToPosition, profileOf, workablePositions } from "./hand-over.ts";
import { progressOf } from "./progress.ts";
import { matterProgress, myPendingCards, recentSent, workOverview } from "./read-tools.ts";
import type { WorkTools } from "./tool-specs.ts";

/** What a person's assistant gets of their positions. It reaches only what that person may see. */
export interface AssistantDesk {
  mine(actor: Actor): Position[];
  open: AssistantPorts["positions"]["open"];
  progressOf: AssistantPorts["progress"]["progressOf"];
  fanoutPositions(actor: Actor): FanoutPosition[];
  tools: WorkTools;
}

export function createAssistantDesk(context: PositionsContext): AssistantDesk {
  return {
    mine: ({ person_id }) => workablePositions(context, person_id).map((held) => positionView(context, held)),

    // What is left of the request after the text and ids are its files and images, which go to
    // handOver separately. The answer takes its role from the opened matter, not from the request.
    async open({ person_id }: Actor, { text: summary, position_id, role_id, ...media }: WorkRequest) {
      const { matter } = await handOver(context, { person_id, position_id, role_id, summary }, media);
      return { matter_id: matter.id, title: matter.title, role_id: matter.role_id };
    },

    progressOf: (actor, dispatch) => progressOf(context, actor, dispatch),
    // Starts from the same positions as mine, so work is matched only against positions that the
    // person is also shown.
    fanoutPositions: ({ person_id }) => workablePositions(context, person_id).map((held) => profileOf(context, held)),

    tools: {
      work_overview: (call) => workOverview(context, call),
      my_pending_cards: (call) => myPendingCards(context, call),
      recent_sent: (call) => recentSent(context, call),
      matter_progress: (call) => matterProgress(context, call),
      // Unlike open, this chooses the position from the text when the input names none.
      hand_to_position: (call) => handToPosition(context, call),
    },
  };
}

/**
 * The open matters are counted anew at each call. A general position lists no duties, though its
 * roles are still given. Among the quick prompts, the kind "task" becomes "start_task" and other
 * kinds stay as they are.
 */
function positionView(context: PositionsContext, held: HeldPosition): Position {
  const { position_id, name, general, roles } = held;
  return {
    position_id,
    name: name.zh,
    general,
    open_matters: openMattersOf(context, held).length,
    roles: roles.map(({ role_id, my_assignment_id, quick_prompts }) => ({
      role_id,
      my_assignment_id,
      quick_prompts: quick_prompts.map(({ kind, label }) => ({ kind: kind === "task" ? "start_task" : kind, label })),
    })),
    duties: general ? [] : ownDuties(held).map((duty) => ({ role_id: duty.role_id, name: duty.name.zh })),
  };
}

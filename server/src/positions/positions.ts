/*
 * Builds the object through which the rest of the server works with one brand's positions.
 * `createPositions` looks up the brand's work and chart once and puts them in a context that the
 * operations share. Most members only pass their arguments on with that context or the chart.
 * Operations on a held position go through `requireHeld` first, which also turns an assignment's
 * id into that of its position.
 */
import type { OpenedMatter, PositionsPort } from "@plenvaro/api";
import type { PromptSection } from "@plenvaro/contracts/runs";
import type { Brand } from "../assembly/brand.ts";
import { organizations } from "../organizations/feature.ts";
import type { RunOpening } from "../runs/run-part.ts";
import { work } from "../work/feature.ts";
import { createAssistantDesk, type AssistantDesk } from "./assistant/assistant-desk.ts";
import { heldPositions, requireHeld, type HeldPosition } from "./held-positions.ts";
import { boardOf } from "./matters/board.ts";
import { openInPosition, type Opening } from "./matters/open.ts";
import { promoteAsk } from "./matters/promote.ts";
import { followRouteChoice, reroute } from "./matters/reroute.ts";
import { retargetPositionMatters } from "./matters/retarget.ts";
import { createFilePersonaBackend, PERSONA_FILE_FORM, type PersonaBackend } from "./personas/persona-backend.ts";
import { personaChanges, type PersonaChanges } from "./personas/persona-changes.ts";
import { createPersonas, type Personas } from "./personas/personas.ts";
import { personaOfRun } from "./personas/run-persona.ts";
import type { PositionsContext } from "./positions-context.ts";
import { positionSummary, scopeSummary } from "./summaries.ts";
import { weeklyReportOf } from "./weekly/gather.ts";

/** What `brand.use(positions)` gives. An operation that is told a person does only what that person may. */
export interface Positions extends PositionsPort {
  /** The positions that the person holds, each with its duties and the person's assignments for them. */
  mine(person_id: string): HeldPosition[];
  /** `id` is that of the position, or of one of the person's assignments in it. Any other is `not_found`. */
  requireHeld(person_id: string, id: string): HeldPosition;
  open(opening: Opening): Promise<OpenedMatter>;
  /**
   * Reading personas and changing them, offered as one object.
   */
  personas: Personas & PersonaChanges;
  /** The overrides as they are stored, for an update that merges with them. */
  personaRows: PersonaBackend;
  /**
   * The persona sections for the prompt of this run.
   */
  personaOfRun(run: RunOpening): PromptSection[];
  /** Does nothing for a card of another kind. */
  followRouteChoice(card_id: string): Promise<void>;
  retargetMatters(move: { from: string; to: string }): number;
  assistant: AssistantDesk;
}

export async function createPositions(brand: Brand, personasFile: string): Promise<Positions> {
  const matters = await brand.use(work);
  const chart = brand.server.shared(organizations).chartOf(brand.id);
  const context: PositionsContext = { brand, chart, matters, work: matters.work };
  // Both `personas` and the exposed `personaRows` use this one backend. A second one over the same
  // file could get out of step with it.
  const personaRows = createFilePersonaBackend(brand.openJsonFile(personasFile, PERSONA_FILE_FORM));
  const personas = createPersonas(context, personaRows);
  return {
    mine: (person_id) => heldPositions(chart, person_id),
    requireHeld: (person_id, id) => requireHeld(chart, person_id, id),
    // `id` may be that of an assignment, so the position is fetched by the id that `requireHeld`
    // returns and not by the one passed in. The summary lists all roles of the position, also
    // those that this person doesn't hold.
    summary: (person_id, id) => {
      const position = chart.requirePosition(requireHeld(chart, person_id, id).position_id);
      const role_ids = position.roles.map(({ role }) => role);
      // The persona from `personas` replaces the position's own, since it is spread last.
      return positionSummary(chart, { ...position, persona: personas.ofPosition(position) }, role_ids);
    },
    scopeSummary: (scope_id) => scopeSummary(chart, scope_id),
    board: (person_id, id) => boardOf(context, requireHeld(chart, person_id, id)),
    weeklyReport: (person_id, id, week_of) => weeklyReportOf(context, person_id, id, week_of),

    open: (opening) => openInPosition(context, opening),
    promote: (request) => promoteAsk(context, request),
    reroute: (request) => reroute(context, request),
    followRouteChoice: (card_id) => followRouteChoice(context, card_id),
    // The new name is looked up when the move happens. It is undefined if the chart has no
    // position `to`, and the move is still passed on.
    retargetMatters: (move) =>
      retargetPositionMatters(
        matters.work,
        { ...move, to_name: chart.positionOf(move.to)?.name.zh },
        brand.clock.now(),
      ),

    personas: { ...personas, ...personaChanges(brand, personas) },
    personaRows,
    personaOfRun: (run) => personaOfRun(context, personas, run),
    assistant: createAssistantDesk(context),
  };
}

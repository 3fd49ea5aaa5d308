import type { Actor } from "@plenvaro/contracts";
import { isVisibleTo, WorkError, type RefusedCandidate } from "@plenvaro/work";
import { viewerOf } from "../access.ts";
import type { DeskContext } from "../desk-context.ts";
import { maySeeTodo } from "./todo-access.ts";

/**
 * The refusal of a todo that resembles colleagues' work says whom to talk to. It names that work only where the actor
 * may open it. Any other error stays as it is.
 */
export function labelCandidates(desk: DeskContext, actor: Actor, error: unknown): unknown {
  if (!(error instanceof WorkError) || error.details?.reason !== "similar_in_progress") return error;
  const candidates = (error.details.candidates as RefusedCandidate[]).map(({ id, ...candidate }) => {
    const title = titleShownTo(desk, actor, id);
    return { ...candidate, owner_label: desk.chart.personName(candidate.owner), ...(title && { id, title }) };
  });
  return new WorkError(error.code, error.message, { ...error.details, candidates });
}

function titleShownTo({ brand, work }: DeskContext, actor: Actor, id: string): string | undefined {
  const todo = work.getTodo(id);
  if (todo) return maySeeTodo(actor, todo) ? todo.title : undefined;
  const matter = work.getMatter(id);
  return matter && isVisibleTo(matter, viewerOf(brand, actor)) ? matter.title : undefined;
}

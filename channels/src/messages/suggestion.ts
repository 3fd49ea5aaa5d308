/*
 * Proposes what to do with an unclaimed conversation from its kind, its need of a reply and the
 * positions that are open. Candidates are tried from the most specific to the most general, and a
 * closed or unknown one falls through to the next.
 */
import {
  isDeskRoute,
  isNoticeKind,
  POSITION_OF_ROUTE,
  positionForKind,
  type MessageKind,
  type MessageRoute,
} from "./kinds.ts";

/** The position that takes what no desk takes. */
const ASSISTANT_POSITION_ID = "assistant";

export type Suggestion = { action: "hand"; position: string } | { action: "self" } | { action: "notice" };

export interface SuggestionInput {
  kind: MessageKind;
  needs_reply: boolean;
  suggested_position?: string;
  suggested_route?: MessageRoute;
}

/** What the inbox proposes for a conversation that nobody has taken. */
export function suggestFor(input: SuggestionInput, positions: readonly { id: string; open: boolean }[]): Suggestion {
  const { kind, needs_reply, suggested_position, suggested_route } = input;
  const isOpen = (wanted: string | undefined): boolean => positions.some(({ id, open }) => open && id === wanted);
  const ofRoute = isDeskRoute(suggested_route) ? POSITION_OF_ROUTE[suggested_route] : undefined;
  const position = [suggested_position, ofRoute, positionForKind(kind)].find(isOpen);
  if (position) return { action: "hand", position };
  // Has to come before the notice check, which looks at the kind alone and would ignore
  // `needs_reply`.
  if (kind === "billing_system" && needs_reply) return { action: "self" };
  if (isNoticeKind(kind)) return { action: "notice" };
  return isOpen(ASSISTANT_POSITION_ID) ? { action: "hand", position: ASSISTANT_POSITION_ID } : { action: "self" };
}

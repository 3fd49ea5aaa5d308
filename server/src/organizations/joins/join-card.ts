/*
 * Turns a decided approval card into a call that completes a join. `joinIdOf` tells whether a card
 * is about a join, and `onJoinCardDecided` reads the decider's picks from the edited payload and
 * hands them to `complete`. Payloads arrive as unknown data, so entries of the wrong shape are
 * dropped one by one instead of failing the decision.
 */
import { isApprovedApproval, type Actor } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { DecidedCard } from "../org-cards.ts";

export const JOIN_CARD = "workspace_join";

/** What the decider picked on the card. A row that isn't named goes as it was suggested. */
export interface JoinChoices {
  objects?: ObjectChoice[];
  connections?: { connection_id: string; transfer: boolean }[];
}

export interface ObjectChoice {
  unique_key: string;
  /**
   * Any string gets through here; `choiceOf` compares it with the row's options and takes an
   * unknown one as a skip.
   */
  chosen: string;
  name_choice?: "company" | "personal";
}

export function joinIdOf({ kind, payload }: Pick<DecidedCard, "kind" | "payload">): string | undefined {
  return kind === JOIN_CARD && isRecord(payload) && typeof payload.join_id === "string" ? payload.join_id : undefined;
}

/** Completes the join that an approved card asks about. False for any other card. */
export async function onJoinCardDecided(
  join: { complete(actor: Actor, join_id: string, choices: JoinChoices): Promise<unknown> },
  card: DecidedCard,
): Promise<boolean> {
  const join_id = joinIdOf(card);
  if (join_id === undefined || !isApprovedApproval(card)) return false;
  const { by, edited_payload } = card.decision;
  const edit = isRecord(edited_payload) ? edited_payload : {};
  const objects = entriesOf(edit.objects).flatMap(({ unique_key, chosen, name_choice }): ObjectChoice[] => {
    if (typeof unique_key !== "string" || typeof chosen !== "string") return [];
    // An unknown `name_choice` is left out while the row's choice still counts; a merge then keeps
    // the company's name.
    return [{ unique_key, chosen, ...((name_choice === "company" || name_choice === "personal") && { name_choice }) }];
  });
  const connections = entriesOf(edit.connections).flatMap(({ connection_id, transfer }) =>
    typeof connection_id === "string" && typeof transfer === "boolean" ? { connection_id, transfer } : [],
  );
  // An empty list is left out, which `complete` treats as no picks: objects go as suggested and no
  // connection moves.
  await join.complete({ workspace_id: card.workspace_id, person_id: by }, join_id, {
    ...(objects.length > 0 && { objects }),
    ...(connections.length > 0 && { connections }),
  });
  return true;
}

function entriesOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

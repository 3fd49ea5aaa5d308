import type { Actor, Recipient } from "@plenvaro/contracts";
import type { EffectiveAction } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { mandateOf, type MandateView } from "../../cards/index.ts";

export type PositionAction = EffectiveAction & Pick<MandateView, "level">;

/** The position's action that fits, with the mandate and the level that hold now. A revoked position has none. */
export function actionOf(
  { server }: Brand,
  { assignment_id }: Required<Actor>,
  fits: (action: EffectiveAction) => boolean,
): PositionAction | undefined {
  const config = server.roles.effectiveConfig(assignment_id);
  const action = config.actions.find(fits);
  const terms = action && mandateOf(() => config, action.id);
  return action && terms && { ...action, level: terms.level };
}

/** For the rules "owner" and "scope_manager" the bus finds the person itself. */
export function recipientsFor(rule: string, { person_id, assignment_id }: Required<Actor>): Recipient[] {
  return rule === "role_holder" ? [{ person: person_id, via: "role_holder", assignment_id }] : [];
}

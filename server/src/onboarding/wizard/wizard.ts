/*
 * Carries an owner from suggested roles to granted ones, all for the one brand that `createWizard`
 * is given. `suggest` proposes roles and emits an event, while `plan` works out the roles,
 * connections and CLI hint of an answer without writing. `complete` runs that same `plan`, then
 * lets `staff` write the positions and assignments. Completion is kept in the profile store under
 * the brand's id, where `state` reads it back.
 */
import type { PlanInput, SuggestInput } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import type { Org } from "../../organizations/org.ts";
import type { ProfileStore } from "../profile/profile-store.ts";
import type { BrandProfile } from "../profile/brand-profile.ts";
import { wizardPositions, type WizardPosition } from "./catalogue.ts";
import { suggesterOf } from "./model-suggester.ts";
import {
  connectionAsks,
  platformCliOf,
  type ConnectionAsk,
  type ConnectionsSlot,
  type PlatformCliHint,
} from "./providers.ts";
import { expandRoles, staff, type StaffedDuty } from "./staffing.ts";
import { suggest, suggestionRequest, type Suggestion } from "./suggest.ts";

/** What an answer comes to. */
export interface WizardPlan {
  role_ids: string[];
  connections: ConnectionAsk[];
  cli?: PlatformCliHint;
}

export interface Wizard {
  state(): { completed: boolean; needs_profile: boolean };
  positions(): WizardPosition[];
  suggest(actor: Actor, input: SuggestInput): Promise<Suggestion>;
  /** Changes nothing. */
  plan(input: PlanInput): Promise<WizardPlan>;
  /** The actor gets the duties, over the whole brand. The same answer again grants nothing twice. */
  complete(actor: Actor, input: PlanInput): Promise<WizardPlan & { assignments: StaffedDuty[] }>;
}

interface WizardSources {
  brand: Brand;
  org: Org;
  profile: BrandProfile;
  store: ProfileStore;
  slot: ConnectionsSlot;
}

export function createWizard({ brand, org, profile, store, slot }: WizardSources): Wizard {
  async function plan(input: PlanInput): Promise<WizardPlan> {
    // Throws when the answer names a position that the chart lacks, so no connections are looked
    // up for it.
    const role_ids = expandRoles(input, org);
    const connections = await slot.connectionsOf?.(brand);
    const current = profile.brandProfile();
    return {
      role_ids,
      connections: connections ? connectionAsks(connections, current, role_ids) : [],
      cli: platformCliOf(current.storefront_platform, role_ids),
    };
  }

  return {
    state() {
      const stored = store.get(brand.id);
      // A provisional profile counts like a missing one.
      return { completed: store.completed(brand.id), needs_profile: !stored || stored.provisional === true };
    },

    positions: () => wizardPositions(org),

    async suggest(actor, input) {
      const request = suggestionRequest(org, profile.brandProfile(), input);
      // When `suggesterOf` yields no suggester, `suggest` falls back to keywords.
      const suggestion = await suggest(org, request, await suggesterOf(brand, actor));
      const { source, roles, positions } = suggestion;
      org.emit(actor, "onboarding.suggested", { source, roles: roles.length, positions: positions.length });
      return suggestion;
    },

    plan,

    async complete(actor, input) {
      // Has to precede `staff`: a refused answer has then changed nothing.
      const planned = await plan(input);
      // Can be shorter than `planned.role_ids`, since `staff` passes over the owner's role.
      const assignments = await staff(org, actor, input);
      // An owner who skipped the form gets a profile all the same: setup cards and the intake write into it.
      profile.saveForm({});
      // Marked only once `staff` is through. If that throws, the wizard stays open and the answer
      // can be sent again.
      store.markCompleted(brand.id, brand.clock.now());
      org.emit(actor, "onboarding.completed", { role_ids: planned.role_ids });
      return { ...planned, assignments };
    },
  };
}

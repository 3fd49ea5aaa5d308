/*
 * Plugs autonomy into the server: it declares the files, routes, daily job and listeners, and puts
 * itself in front of the cards feature. At start only the slots and hooks are set up; the module
 * of a brand is built when that brand is first used. A staged change passes the ledger wrapper
 * first and may be lifted there, and its card then meets the gate. Events about the card return
 * through the listeners to the same brand's module.
 */
import type { Route } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { cards } from "../cards/feature.ts";
import { work } from "../work/feature.ts";
import type { Autonomy } from "./autonomy.ts";
import { AUTONOMY_FILE, AUTONOMY_MIGRATIONS } from "./ledger/migrations.ts";
import { AUTO_REPLY_CAP_FILE, AUTOPILOT_FILE, type AutonomySlots } from "./slots.ts";

const GATED_KINDS = ["outbound_draft", "staged_change"];

/**
 * How cards come to do without a person, and lose that again: tags that a role earns and a person promotes, and the
 * scopes of a position that its holder puts on autopilot.
 */
export const autonomy: Feature<Autonomy, AutonomySlots> = defineFeature<Autonomy, AutonomySlots>({
  name: "autonomy",
  files: {
    // A power cut must bring back neither a demoted tag nor a place under the day's cap.
    [AUTONOMY_FILE]: { of: "shared", migrations: AUTONOMY_MIGRATIONS, fullSync: true },
    [AUTOPILOT_FILE]: { of: "brand" },
    [AUTO_REPLY_CAP_FILE]: { of: "brand" },
  },
  start(server): AutonomySlots {
    // Both lists start empty and are filled by others. They must be added to in place, since
    // standBeforeCards holds on to the scopes array itself and would not see a replacement.
    const slots: AutonomySlots = { autopilotScopes: [], objectionSources: [] };
    standBeforeCards(server, slots);
    // The brand's module is fetched when a digest is wanted, so start does not have to load it.
    server.shared(work).digests = async (brand, actor, period) => (await brand.use(autonomy)).digestsFor(actor, period);
    return slots;
  },
  async install(brand): Promise<Autonomy> {
    // Imported here and not at the top, where only the type is, so that the code behind it loads
    // with the first brand that needs it.
    const { createAutonomy } = await import("./autonomy.ts");
    return createAutonomy(brand, brand.server.shared(autonomy));
  },
  paths: ["/v1/autonomy", "/v1/autopilot", "/v1/auto-reply-cap"],
  async routes(moduleOf): Promise<Route[]> {
    const { autonomyRoutes } = await import("@plenvaro/api/routes/autonomy");
    return autonomyRoutes(async (actor) => (await moduleOf(actor)).port);
  },
  jobs: {
    promotions: {
      cron: "30 9 * * *",
      title: "看看哪一类卡可以不再问人",
      // The number of questions asked is reported as the work done, so a day with no eligible tag
      // gives 0.
      run: async (module) => ({ work_done: (await module.suggestPromotions()).card_ids.length }),
    },
  },
  listeners: {
    "approval.decided": followDecision,
    "approval.reopened": followDecision,
    "approval.expired": followDecision,
    "approval.withdrawn": followDecision,
    "approval.applied": (module, event) => module.followApplied(event),
    "approval.apply_failed": (module, event) => module.followFailure(event),
  },
});

/**
 * One handler serves decided, reopened, expired and withdrawn alike, because the module judges by
 * the card's present state and not by the event's type.
 */
function followDecision(module: Autonomy, event: EventEnvelope): void {
  module.followDecision(event);
}

function standBeforeCards(server: Server, { autopilotScopes }: AutonomySlots): void {
  const moduleOf = (workspace_id: string) => server.brands.forWorkspace(workspace_id).use(autonomy);
  server.shared(cards).gateBy(async (input) => {
    // Undefined means that this gate has no say. Cards proposed by people, and kinds outside the
    // list, leave before the module is loaded.
    if (input.proposer.kind !== "agent" || !GATED_KINDS.includes(input.kind)) return undefined;
    return (await moduleOf(input.workspace_id)).examine(input);
  });
  server.shared(cards).wrapLedger((ledger) => ({
    ...ledger,
    async stage(change) {
      // A kind that no scope names can't be lifted, so it goes straight through. The list is read
      // at each call, so scopes added after start count too.
      if (!autopilotScopes.some(({ change_kind }) => change_kind === change.kind)) return ledger.stage(change);
      // The lift must come before staging, so that the ledger stores the raised level and the
      // scope's id, by which the gate later finds its case.
      return ledger.stage((await moduleOf(change.workspace_id)).liftByAutopilot(change));
    },
  }));
}

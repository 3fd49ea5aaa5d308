import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature, type Listener } from "../assembly/feature.ts";
import { cards } from "../cards/feature.ts";
import type { SiteTheme } from "./builtin-targets.ts";
import { REQUEST_SETUP } from "./request-setup-offer.ts";
import { guardingSetupCards } from "./setup-bus.ts";
import type { SetupCards } from "./setup-cards.ts";
import { SETUP_FILE } from "./names.ts";
import type { SetupTarget } from "./setup-target.ts";

/** What `server.shared(setup)` gives. Other features fill it in their `start`. */
export interface SetupSlots {
  /** Further settings that a run can lack. Each is asked once a brand, when setup installs. */
  readonly targets: ((brand: Brand) => readonly SetupTarget[] | Promise<readonly SetupTarget[]>)[];
  /** Nothing for a brand without a Shopify shop. */
  siteTheme?: (brand: Brand) => Promise<SiteTheme | undefined>;
}

const tend: Listener<SetupCards> = (module) => module.tend();
const onClosed: Listener<SetupCards> = (module, { subject }) => subject && module.onClosed(subject.id);

/** When a run lacks a connection or a fact, one card asks the person who can give it, and the run's matter goes on. */
export const setup: Feature<SetupCards, SetupSlots> = defineFeature<SetupCards, SetupSlots>({
  name: "setup",
  files: { [SETUP_FILE]: { of: "brand" } },
  start(server): SetupSlots {
    const setupOf = (workspace_id: string): Promise<SetupCards> => server.brands.forWorkspace(workspace_id).use(setup);
    server.shared(cards).wrapBus((bus) => guardingSetupCards(bus, setupOf));
    return { targets: [] };
  },
  install: async (brand) => (await import("./open-setup.ts")).openSetup(brand, brand.server.shared(setup)),
  tools: {
    async request_setup(module, call) {
      const { requestSetup } = await import("./request-setup.ts");
      return requestSetup(module, call);
    },
  },
  offers: { request_setup: { isFor: () => true, definition: REQUEST_SETUP } },
  runs: {
    onRunBlocked: (module, blocked) => module.onRunBlocked(blocked),
    async context(module, { actor }) {
      const { setupStateFor } = await import("./setup-state.ts");
      return setupStateFor(module.all(), actor.role_id);
    },
  },
  jobs: { "setup-cards": { everyMs: 10 * MINUTE_MS, title: "看看等着的设置补上没有", run: (module) => module.tend() } },
  listeners: {
    "approval.decided": onClosed,
    "approval.expired": onClosed,
    "approval.withdrawn": onClosed,
    "approval.reopened": (module, { subject }) => subject && module.onReopened(subject.id),
    "connection.connected": tend,
    "workspace.postal_address_set": tend,
  },
});

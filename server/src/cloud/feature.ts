/*
 * Declares what the cloud adds to the server: files, routes, tools, jobs, executors and hooks in
 * other features. `start` makes the state that the whole server shares, and both `install` and the
 * completion of an account link read it through `server.shared(cloud)`. Jobs, tools and listeners
 * are handed a brand's module, while routes find theirs by the actor or by a workspace id. The
 * module and the route code are imported where they are needed, not when the feature is declared.
 */
import { ApiError, type Route } from "@plenvaro/api";
import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { baseRoleId } from "@plenvaro/contracts/team";
import { mandateHash } from "@plenvaro/txn";
import type { ChangeExecutor } from "../cards/change-executor.ts";
import { cloudBaseOf, cloudLinkOf } from "../assembly/cloud-link.ts";
import { defineFeature, type Feature, type Job } from "../assembly/feature.ts";
import { SUPPORT_ROLE_ID } from "../mail/feature.ts";
import { inbox } from "../mail/inbox/feature.ts";
import { models } from "../models/feature.ts";
import { work } from "../work/feature.ts";
import { LINK_IS_OVER, PendingLinks } from "./account/pending-links.ts";
import type { Cloud } from "./cloud.ts";
import { CLOUD_FILE, CLOUD_MIGRATIONS, CLOUD_SETTINGS_FILE, PAID_SERVICES_FILE } from "./files.ts";
import type { SearchProvider } from "./search/search-provider.ts";
import { serviceToolOffers } from "./services/tool-offers.ts";

export interface CloudShared {
  readonly pendingLinks: PendingLinks;
  /** By id, for a later feature to fill: the search services for which a brand can have a key of its own. */
  readonly searchProviders: Map<string, SearchProvider>;
  /** Whoever only waits for a result is answered before the server ends. */
  readonly stopping: AbortSignal;
}

/** A person approves each order and each payment, so nothing else can change in between but the price. */
const paidService: ChangeExecutor<Cloud> = {
  spec: { id: "paid-services", readback: "verified" },
  movesMoney: true,
  // The hash is taken of a fixed, empty set of caps, so it comes out the same at each reading,
  // whatever the order or payment is.
  currentOf: () => ({ mandate_hash: mandateHash({ caps: {} }) }),
  // Orders and payments both end here, as both kinds of change are registered with this one
  // executor below.
  apply: ({ services }, change) => services.placing.apply(change),
};

const cloudJob = (title: string, everyMs: number, run: (module: Cloud) => Promise<unknown>): Job<Cloud> => ({
  title,
  everyMs,
  // Without a cloud base on the server there is nothing to ask, so the job isn't served there.
  isServed: (server) => cloudBaseOf(server) !== undefined,
  run,
});

/** A brand's account at the Plenvaro cloud, and what its credits buy: data, search results and the work of people. */
export const cloud: Feature<Cloud, CloudShared> = defineFeature<Cloud, CloudShared>({
  name: "cloud",
  files: {
    [CLOUD_FILE]: { of: "brand", migrations: CLOUD_MIGRATIONS, fullSync: true },
    [CLOUD_SETTINGS_FILE]: { of: "brand" },
    [PAID_SERVICES_FILE]: { of: "brand" },
  },
  start(server): CloudShared {
    // A brand for which `peek` gives no models module gets no estimate, instead of an error.
    server.shared(inbox).estimateCredits = (brand, usage) => brand.peek(models)?.chatCredits(usage);
    // For a brand without a link the `&&` stops here, and its cloud module isn't opened just to
    // make an offer. With a link, `offerFor` picks up the service that `find_service` noted for
    // the same run.
    server.shared(work).serviceOffer = async (brand, request) =>
      cloudLinkOf(brand) && (await brand.use(cloud)).agents.offerFor(request);
    // One controller serves all brands. Its signal is handed out in the shared state, so whoever
    // waits on it hears of the stop at the same moment.
    const stop = new AbortController();
    server.onStop(() => stop.abort());
    return { pendingLinks: new PendingLinks(), searchProviders: new Map(), stopping: stop.signal };
  },
  // The shared state is passed in, so the modules of all brands work on the same pending links and
  // search providers.
  install: async (brand) => (await import("./cloud.ts")).createCloudModule(brand, brand.server.shared(cloud)),
  paths: ["/v1/cloud"],
  async routes(moduleOf, server): Promise<Route[]> {
    // The names on the left are matched to the imports by position, so both lists have to keep the
    // same order.
    const [{ cloudAccountRoutes }, { creatorRoutes }, { creditsRoutes }, { dataRoutes }, { searchDataRoutes }] =
      await Promise.all([
        import("@plenvaro/api/routes/cloud/account"),
        import("@plenvaro/api/routes/cloud/creators"),
        import("@plenvaro/api/routes/cloud/credits"),
        import("@plenvaro/api/routes/cloud/data"),
        import("@plenvaro/api/routes/cloud/search"),
      ]);
    const { serviceRoutes } = await import("@plenvaro/api/routes/cloud/services");
    const { brandCloudPort } = await import("./brand-cloud-port.ts");
    const { searchDataApiPort } = await import("./search/api-port.ts");
    const cloudOf = (workspace_id: string): Promise<Cloud> => server.brands.forWorkspace(workspace_id).use(cloud);
    // Completing a link brings a token and a state but no actor. The state is what leads back to
    // the workspace that is waiting, and an unknown one is refused before a brand's module is
    // opened.
    const completeLink = async (token: string, state: string) => {
      const workspace_id = server.shared(cloud).pendingLinks.workspaceOf(state);
      if (workspace_id === undefined) throw new ApiError("not_found", LINK_IS_OVER);
      return (await cloudOf(workspace_id)).account.complete(token, state);
    };
    // Most of these ports resolve the module from the actor. The search port is given a workspace
    // id instead, so it goes through `cloudOf`.
    return [
      ...cloudAccountRoutes(async (actor) => (await moduleOf(actor)).desks.account, completeLink),
      ...creditsRoutes(brandCloudPort(server)),
      ...dataRoutes(async (actor) => (await moduleOf(actor)).desks.data),
      ...searchDataRoutes(searchDataApiPort(async (workspace_id) => (await cloudOf(workspace_id)).search)),
      ...creatorRoutes(async (actor) => (await moduleOf(actor)).desks.creators),
      ...serviceRoutes(async (actor) => (await moduleOf(actor)).services),
    ];
  },
  tools: {
    // The lookup is remembered under the run's id, and `offerFor` takes it out again when the
    // run's last answer is given. A later lookup in the same run replaces an earlier one if it
    // finds a match.
    find_service: ({ agents }, call) => agents.findService(call),
    draft_service_order: ({ agents }, call) => agents.draftOrder(call),
  },
  // Whoever writes to the support mailbox must not get to what the brand can buy.
  offers: serviceToolOffers(({ id }) => baseRoleId(id) !== SUPPORT_ROLE_ID),
  executors: { plenvaro_service_order: paidService, plenvaro_service_payment: paidService },
  jobs: {
    "cloud-data": cloudJob("收云上跑完的数据", 5 * MINUTE_MS, async (module) => ({
      work_done: await module.collectData(),
    })),
    "service-orders": cloudJob("跟进服务订单", 5 * MINUTE_MS, async (module) => ({
      work_done: await module.followOrders(),
    })),
    "cloud-credits": cloudJob("看看积分和价目", 6 * HOUR_MS, (module) => module.refresh()),
  },
  listeners: { "brand.created": (module, { actor }) => module.joinCompanyAccount(actor.id) },
  erase: (module, { subject }) => module.erase(subject),
});

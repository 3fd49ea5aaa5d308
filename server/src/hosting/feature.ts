import type { HostedRelayPort } from "@plenvaro/api/routes/cloud/hosting";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { work } from "../work/feature.ts";
import type { Standby } from "./standby.ts";

export interface Hosting {
  standby: Standby;
  hostedRelay: HostedRelayPort;
}

/** A brand's copies in the cloud, as its owner sees them. A server that is itself hosted starts through `index.ts`. */
export const hosting: Feature<Hosting, undefined> = defineFeature<Hosting>({
  name: "hosting",
  start(server): undefined {
    server.shared(work).calendarFeeds.push({
      layers: ["standby"],
      async read(brand) {
        const standby = brand.peek(hosting)?.standby.calendarRow();
        return standby ? { standby } : {};
      },
    });
  },
  async install(brand) {
    const { CloudCopies } = await import("./cloud-copies.ts");
    const { createStandby } = await import("./standby.ts");
    const { createHostedRelay } = await import("./hosted-relay.ts");
    const copies = new CloudCopies(brand);
    return { standby: createStandby(brand, copies), hostedRelay: createHostedRelay(brand, copies) };
  },
  paths: ["/v1/standby", "/v1/hosted-relay"],
  async routes(moduleOf) {
    const { hostedRelayRoutes, standbyRoutes } = await import("@plenvaro/api/routes/cloud/hosting");
    return [
      ...standbyRoutes(async (actor) => (await moduleOf(actor)).standby),
      ...hostedRelayRoutes(async (actor) => (await moduleOf(actor)).hostedRelay),
    ];
  },
});

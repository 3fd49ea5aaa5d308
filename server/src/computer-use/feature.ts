/*
 * Declares computer use to the server: one port shared by the whole server, and separate grants
 * for each brand. The modules behind them are imported only when needed. A run's end closes its
 * matter's use, and decided approvals go to the grants.
 */
import type { Route } from "@plenvaro/api";
import type { ComputerUsePort } from "@plenvaro/api/routes/computer/computer-use";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { ComputerGrants } from "./grants.ts";

export const SETTINGS_FILE = "computer-use.json";
export const DRIVER_DIRECTORY = "computer-use/";

type OpenComputerUse = () => Promise<ComputerUsePort>;

/** The driver through which an agent operates the person's own computer, and the cards that allow it for a while. */
export const computerUse: Feature<ComputerGrants, OpenComputerUse> = defineFeature<ComputerGrants, OpenComputerUse>({
  name: "computer-use",
  files: { [SETTINGS_FILE]: { of: "machine" }, [DRIVER_DIRECTORY]: { of: "machine" } },
  start(server) {
    let opened: ComputerUsePort | undefined;
    return async () => {
      const { createComputerUse } = await import("./computer-use.ts");
      // No await lies between the test and the assignment, so callers that waited for the import
      // together still get one port.
      return (opened ??= createComputerUse(server));
    };
  },
  install: async (brand) => (await import("./grants.ts")).createComputerGrants(brand),
  paths: ["/v1/computer-use"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { computerUseRoutes } = await import("@plenvaro/api/routes/computer/computer-use");
    // Passes the opener, not an opened port, so setting up the routes doesn't create it.
    return computerUseRoutes(server.shared(computerUse));
  },
  runs: { afterRun: (grants, { request }) => grants.endUse(request.matter_id) },
  listeners: { "approval.decided": (grants, event) => grants.onDecided(event) },
});

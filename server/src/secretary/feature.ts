/*
 * Registers the secretary as a feature: its store file for each brand, its routes and its event
 * listeners. Installing a brand builds the assembly from that store and the slots shared across
 * the server; routes then find the acting person's module and use its port.
 */
import type { Route } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { SECRETARY_FILE, SECRETARY_MIGRATIONS } from "@plenvaro/secretary/migrations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { SecretaryAssembly } from "./assembly.ts";
import type { SecretarySlots } from "./slots.ts";

/** Every member's secretary: it answers colleagues, arranges meetings and passes work to the position that owns it. */
export const secretary: Feature<SecretaryAssembly, SecretarySlots> = defineFeature<SecretaryAssembly, SecretarySlots>({
  name: "secretary",
  files: { [SECRETARY_FILE]: { of: "brand", migrations: SECRETARY_MIGRATIONS } },
  // The shared slots start empty, and other features fill them in.
  start: () => ({}),
  async install(brand): Promise<SecretaryAssembly> {
    // Imported on install, so declaring the feature does not load the assembly.
    const { createSecretaryAssembly } = await import("./assembly.ts");
    return createSecretaryAssembly(brand, brand.openStore(SECRETARY_FILE), brand.server.shared(secretary));
  },
  paths: ["/v1/secretary"],
  async routes(moduleOf, server): Promise<Route[]> {
    const { secretaryRoutes, meetingBriefRoutes } = await import("@plenvaro/api/routes/secretary");
    const portOf = async (actor: Actor) => (await moduleOf(actor)).port;
    // The slot is checked while the routes are being built, so meetingOf has to be set before
    // that.
    return [...secretaryRoutes(portOf), ...(server.shared(secretary).meetingOf ? meetingBriefRoutes(portOf) : [])];
  },
  listeners: {
    "approval.decided": (module, event) => module.onDecided(event),
    "todo.claimed": (module, event) => module.onClaimed(event),
  },
});

import type { Route } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { problemWithAllowlist } from "./allowlist.ts";
import type { OfficialPlugins } from "./official-plugins.ts";

/** Laid out as a profile of the harness: its own patch file, and beside it the layer with the plugins. */
export const PLUGINS_DIRECTORY = "official-plugins/";
export const APPROVED_FILE = "official-plugins.json";
export const PLUGIN_CARD = "official_plugin";

export interface PluginSlots {
  open(): Promise<OfficialPlugins>;
  /** The rows of the harness that is mounted, by whoever mounts it. */
  knownRows?: () => readonly string[];
}

/** The harness's optional plugins: which are reviewed and installed, and the cards that change them. */
export const officialPlugins: Feature<Brand, PluginSlots> = defineFeature<Brand, PluginSlots>({
  name: "official-plugins",
  files: { [PLUGINS_DIRECTORY]: { of: "machine" }, [APPROVED_FILE]: { of: "machine" } },
  problemWithSettings: problemWithAllowlist,
  start(server): PluginSlots {
    let opened: Promise<OfficialPlugins> | undefined;
    const slots: PluginSlots = {
      open: () =>
        (opened ??= import("./open-plugins.ts").then(({ openOfficialPlugins }) => openOfficialPlugins(server, slots))),
    };
    return slots;
  },
  install: async (brand) => brand,
  paths: ["/v1/official-plugins"],
  async routes(_brandOf, server): Promise<Route[]> {
    const { officialPluginRoutes } = await import("@plenvaro/api/routes/upkeep/official-plugins");
    const { createOfficialPluginsPort } = await import("./plugins-port.ts");
    return officialPluginRoutes(createOfficialPluginsPort(() => server.shared(officialPlugins).open()));
  },
  listeners: {
    async "approval.decided"(brand, decision) {
      const card = decision.subject && brand.cards.get(decision.subject.id);
      if (card?.kind !== PLUGIN_CARD) return;
      await (await brand.server.shared(officialPlugins).open()).followDecision(brand, decision, card);
    },
  },
});

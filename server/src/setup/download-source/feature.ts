import type { Route } from "@plenvaro/api";
import type { NpmRegistryPort, NpmRegistryView, NpmSource } from "@plenvaro/api/routes/upkeep/npm-registry";
import { recordOf } from "@plenvaro/contracts/lenient";
import type { Variables } from "@plenvaro/core/command-line";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

const FILE = "npm-registry.json";
const URLS: Record<NpmSource, string> = {
  official: "https://registry.npmjs.org/",
  npmmirror: "https://registry.npmmirror.com/",
};

export interface DownloadSource extends NpmRegistryPort {
  /** With which npm is run and downloaded. A registry that the server was given in its environment wins. */
  npmEnv(): Promise<Variables>;
}

/**
 * Where command-line tools and their packages are downloaded from: one setting for the machine, since the official
 * registry is slow from some countries. What is downloaded is checked against the same integrity values either way.
 */
export const downloadSource: Feature<undefined, DownloadSource> = defineFeature<undefined, DownloadSource>({
  name: "download-source",
  files: { [FILE]: { of: "machine" } },
  start(server): DownloadSource {
    const file = server.openJsonFile<{ source: NpmSource }>(FILE, {
      initial: { source: "official" },
      parse: (json) => ({ source: recordOf(json).source === "npmmirror" ? "npmmirror" : "official" }),
    });
    const get = (): NpmRegistryView => ({ source: file.read().source, url: URLS[file.read().source] });
    return {
      get,
      set(source) {
        file.write({ source });
        return get();
      },
      async npmEnv() {
        const { childEnv } = await import("@quorvane-ai/kiv-subprocess");
        const { wayOut } = await import("../../proxy/index.ts");
        const npm_config_registry = server.env.npm_config_registry || get().url;
        return { ...childEnv(), ...(await wayOut(server.env)), npm_config_registry };
      },
    };
  },
  paths: ["/v1/settings/npm-registry"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { npmRegistryRoutes } = await import("@plenvaro/api/routes/upkeep/npm-registry");
    return npmRegistryRoutes(server.shared(downloadSource));
  },
});

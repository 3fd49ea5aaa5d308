import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { PlaybookDigests } from "./digests.ts";

const DIGESTS_FILE = "playbook-digests.json";

/** The playbooks and news of the help library, each with the positions that it concerns, waiting to become advice. */
export const playbooks: Feature<PlaybookDigests> = defineFeature<PlaybookDigests>({
  name: "playbooks",
  files: { [DIGESTS_FILE]: { of: "brand" } },
  install: async (brand) => (await import("./digests.ts")).createPlaybookDigests(brand, DIGESTS_FILE),
});

import { existsSync } from "node:fs";
import { join } from "node:path";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Report } from "../assembly/server.ts";
import type { DataDirectory } from "../backup/index.ts";
import { ARRIVAL_DIRECTORY } from "./files.ts";

/** Takes one brand out of a server as package files, and into another beside the brands that it has. */
export const brandMove: Feature<undefined, undefined> = defineFeature({
  name: "brand-move",
  files: { [`${ARRIVAL_DIRECTORY}/`]: { of: "machine" } },
  async afterImport(brand) {
    if (hasArrival(brand.server.directory)) await (await import("./import/arrival.ts")).welcomeBrand(brand);
  },
  paths: ["/v1/brand-move"],
  async routes(_moduleOf, server) {
    const { brandMoveRoutes } = await import("@plenvaro/api/routes/upkeep/brand-move");
    const { createBrandMigrationPort } = await import("./migration-port.ts");
    return brandMoveRoutes(createBrandMigrationPort(server));
  },
});

/** For the program's start, before any store opens. */
export async function admitArrivedBrand(directory: DataDirectory, report: Report): Promise<void> {
  if (hasArrival(directory.dataDir)) await (await import("./import/arrival.ts")).admitRecords(directory, report);
}

function hasArrival(dataDir: string): boolean {
  return existsSync(join(dataDir, ARRIVAL_DIRECTORY));
}

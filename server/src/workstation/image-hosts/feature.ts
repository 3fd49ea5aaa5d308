import type { Route } from "@plenvaro/api";
import type { ImageHostsPort } from "@plenvaro/api/routes/workstation/image-hosts";
import { defineFeature, type Feature } from "../../assembly/feature.ts";

export const IMAGE_HOSTS_FILE = "image-hosts.json";

/** The sites from which the workstation may load the images that an answer shows. */
export const imageHosts: Feature<ImageHostsPort> = defineFeature<ImageHostsPort>({
  name: "image-hosts",
  files: { [IMAGE_HOSTS_FILE]: { of: "brand" } },
  install: async (brand) => (await import("./image-hosts.ts")).createImageHosts(brand),
  paths: ["/v1/image-hosts"],
  routes: async (portOf): Promise<Route[]> =>
    (await import("@plenvaro/api/routes/workstation/image-hosts")).imageHostRoutes(portOf),
});

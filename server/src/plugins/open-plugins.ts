/*
 * Builds the plugin service from what the server offers: paths, the file of approved versions, a
 * signal that aborts on stop, and a backend unless the server runs in memory. Both patch files
 * share one name; the profile's is only read, the one in its layer directory is written.
 */
import { join } from "node:path";
import type { Server } from "../assembly/server.ts";
import { commandLine } from "../command-line/feature.ts";
import { allowlistOf } from "./allowlist.ts";
import { APPROVED_FILE, PLUGINS_DIRECTORY, type PluginSlots } from "./feature.ts";
import { createOfficialPlugins, type OfficialPlugins } from "./official-plugins.ts";
import { APPROVED_FORM, openPluginLayer } from "./plugin-layer.ts";

const PATCH_FILE = "trellon.patch.yml";
const NO_DATA_DIRECTORY = "这台服务没有数据目录（全内存档），装不了官方插件";

export function openOfficialPlugins(server: Server, slots: PluginSlots): OfficialPlugins {
  const profile = server.pathOf(PLUGINS_DIRECTORY);
  const dir = join(profile, "layer");
  const stopping = new AbortController();
  server.onStop(() => stopping.abort());
  const file = server.openJsonFile(APPROVED_FILE, APPROVED_FORM);
  return createOfficialPlugins({
    server,
    allowlist: allowlistOf(server.env),
    ...(server.mode === "memory"
      ? { blockedReason: NO_DATA_DIRECTORY }
      : { backend: openPluginLayer({ dir, file, commandLine: server.shared(commandLine) }) }),
    profilePatch: join(profile, PATCH_FILE),
    layerPatch: join(dir, PATCH_FILE),
    // Looked up at each call, so rows that are supplied after opening still count. While nobody
    // supplies them, unknown rows aren't refused.
    knownRows: () => slots.knownRows?.(),
    signal: stopping.signal,
  });
}

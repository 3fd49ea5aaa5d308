// What every thread of the program begins with. It is plain JavaScript, because the runtime would have to load its
// TypeScript compiler for anything else, which later modules don't need as long as they come from the cache.
import { mkdirSync } from "node:fs";
import { createRequire, enableCompileCache } from "node:module";
import { homedir } from "node:os";
import { join } from "node:path";
import { isMainThread } from "node:worker_threads";

try {
  // The same place as `resolveKivHome` gives.
  const cache = join(process.env.KIV_HOME || join(homedir(), ".kiv"), "cache");
  mkdirSync(cache, { recursive: true, mode: 0o700 });
  enableCompileCache(join(cache, "compile"));
} catch {
  // Without a cache every start compiles anew, which works as well.
}

// A plugin may start threads of its own. What they load has to come from the same place as for the plugin itself.
if (!isMainThread) createRequire(import.meta.url)("@quorvane-ai/kiv-app-boot/profile-resolution-bootstrap");

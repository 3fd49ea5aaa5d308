#!/usr/bin/env node
import { mkdirSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";

const cache = join(resolveKivHome(), "cache");
try {
  mkdirSync(cache, { recursive: true, mode: 0o700 });
  enableCompileCache(join(cache, "compile"));
} catch {
  // Without a cache every start compiles anew, which works as well.
}

// Only what is loaded from here on comes from the cache.
const { runProgram } = await import("./program.ts");
await runProgram(process.argv.slice(2));

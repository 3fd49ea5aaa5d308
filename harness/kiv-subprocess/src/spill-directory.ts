import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { join } from "node:path";

/** Where output goes that outgrows the memory. Not among the temporary files, which a sandbox may hide from its reader. */
export function spillDirectory(): string {
  return join(resolveKivHome(), "process-output");
}

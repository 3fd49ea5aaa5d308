import type { BrowserGrant, RunTools } from "../runs/run-request.ts";
import { bareToolName } from "../runs/tool-names.ts";
import { recordOf, textOf, textsOf } from "../text/lenient.ts";

/** The scripted browser's own tool. It comes with that browser, not through a run's allow-list. */
export const RINDLE_LADDER_TOOL = "rindle_browser";

export interface SurfaceRequest {
  tools: Pick<RunTools, "allow">;
  browser?: Partial<BrowserGrant> & { mode?: string };
}

/** What a run can use, so that it is never sent to a tool that it doesn't have. */
export interface RunToolSurface {
  /** By bare name. */
  has(name: string): boolean;
  /** It has the scripted browser. */
  rindle: boolean;
  /** It has a browser of another mode. */
  browser: boolean;
}

export function runToolSurface(request: SurfaceRequest): RunToolSurface {
  const { mode, names } = surfaceOf(request);
  const rindle = mode === "rindle";
  if (rindle) names.add(RINDLE_LADDER_TOOL);
  return { has: (name) => names.has(bareToolName(name)), rindle, browser: !rindle && mode !== "none" };
}

/** Equal for runs with the same browser mode and the same tools. */
export function runToolSurfaceKey(request: SurfaceRequest): string {
  const { mode, names } = surfaceOf(request);
  const text = `${mode}|${[...names].sort().join(",")}`;
  // FNV-1a over code units, where `shortHash` takes bytes. A change here needs a new prefix.
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return `ts1:${(hash >>> 0).toString(16).padStart(8, "0")}`;
}

function surfaceOf(request: SurfaceRequest): { mode: string; names: Set<string> } {
  const { tools, browser } = recordOf(request);
  return {
    mode: textOf(recordOf(browser).mode) || "none",
    names: new Set(textsOf(recordOf(tools).allow).map(bareToolName)),
  };
}

import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { runTool } from "../running/run-tool.ts";

/** It offers no update, and no network is asked for it. */
const NO_UPDATE_MANIFEST = "data:application/json,%7B%7D";
const MAX_OUTPUT = 4 * 1024 * 1024;

/** Runs the tool, which must not replace itself by a version that this release doesn't know. It never throws. */
export async function runZud(
  zudPath: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<{ stdout: string; code: number }> {
  const env = childEnv({ ZUD_AUTO_UPDATE: "off", ZUD_UPDATE_MANIFEST_URL: NO_UPDATE_MANIFEST });
  try {
    const { end, stdout } = await runTool(zudPath, args, { env, timeoutMs, maxBytes: MAX_OUTPUT, leavesDaemon: true });
    return { stdout, code: end.how === "exited" ? end.code : 1 };
  } catch {
    // A file that may not be started: callers read the code.
    return { stdout: "", code: 1 };
  }
}

import { type FileSystem, FsError, type FsTarget } from "@quorvane-ai/kiv-fs";
import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import { MutationPolicy } from "./mutation-policy.ts";

/** The same failure, with what the model has to do about it. */
export async function withRemedy(
  fs: FileSystem,
  error: unknown,
  target: FsTarget,
  policy: SandboxPolicy | undefined,
  signal: AbortSignal,
): Promise<unknown> {
  if (!(error instanceof FsError)) return error;
  const { code, message } = error;
  const reworded = (text: string): FsError => new FsError(text, code, { cause: error });
  if (code !== "FS_NOT_OBSERVED" && code !== "FS_STALE_VERSION") return MutationPolicy.mapError(error, policy);

  const refusal = `cannot modify "${target.displayPath}"`;
  if (await isNotText(fs, target, signal)) {
    return reworded(`${refusal}: it is not a UTF-8 text file — use a command to replace or delete it`);
  }
  if (code === "FS_STALE_VERSION") return reworded(`${message} — re-read the file, then retry`);
  return reworded(`${refusal}: file has not been read — read the file, then retry`);
}

/** Whether `read` would refuse the file for its content. A byte that is no UTF-8 may come at the very end. */
async function isNotText(fs: FileSystem, target: FsTarget, signal: AbortSignal): Promise<boolean> {
  try {
    for await (const _ of fs.streamText(target, signal));
    return false;
  } catch (error) {
    // Of any other failure the model learns when it reads.
    return error instanceof FsError && error.code === "FS_NOT_TEXT";
  }
}

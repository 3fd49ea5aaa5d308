import { openAsBlob } from "node:fs";
import { mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";
import { exportWorkspace, verifyPackage } from "../backup/index.ts";

/** For a call that carries a whole package. */
export const TRANSFER_TIMEOUT_MS = 10 * MINUTE_MS;

export type CopySource = Omit<Parameters<typeof exportWorkspace>[0], "workspace_id" | "out">;

/** Writes the brand's cloud copy to `out`, and gives it as a body that is read from there while it is sent. */
export async function packageForCloud(source: CopySource, workspace_id: string, out: string): Promise<Blob> {
  await exportWorkspace({ ...source, workspace_id, out, purpose: "cloud" });
  return openAsBlob(out, { type: "application/zip" });
}

/** The file gets its name only when it is on the disk, verifies, and is this brand's. Gives its size. */
export async function receivePackage(
  response: Response,
  { out, dataDir, workspace_id }: Record<"out" | "dataDir" | "workspace_id", string>,
): Promise<number> {
  const partial = `${out}.partial`;
  await mkdir(dirname(out), { recursive: true, mode: 0o700 });
  try {
    await writeFile(partial, response.body ?? "", { mode: 0o600, flush: true });
    const manifest = await verifyPackage(partial, dataDir);
    if (manifest.workspace_id !== workspace_id) throw new Error(`这个包是别的品牌（${manifest.workspace_id}）的`);
    await rename(partial, out);
    await syncDirectory(dirname(out));
    return (await stat(out)).size;
  } finally {
    await rm(partial, { force: true });
  }
}

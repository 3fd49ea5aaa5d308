import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { ensureDirectory, withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";

/** A random id of this installation, made on first use. Under a lock, so that two first uses agree on it. */
export async function anonymousUserId(): Promise<string> {
  const home = resolveKivHome();
  const path = join(home, "anonymous-user-id");
  await ensureDirectory(home, 0o700);
  return withFileLock(`${path}.lock`, async () => {
    const stored = await readFile(path, "utf8").catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return "";
      throw error;
    });
    if (stored.trim() !== "") return stored.trim();
    const id = randomUUID();
    await writeFileAtomic(path, `${id}\n`, { mode: 0o600 });
    return id;
  });
}

import { isRecord } from "@quorvane-ai/kiv-util-values";

export type Hardening = "ready" | "unhardened";

const HEALTH_TIMEOUT_MS = 3_000;

/** Whether a health answer says that the stored credentials are encrypted. Nothing when it doesn't say. */
export function readHealthEncryption(body: unknown): boolean | undefined {
  if (!isRecord(body)) return undefined;
  for (const said of [body.encryption, body.encrypted, body.encryptionEnabled]) {
    if (typeof said === "boolean") return said;
    if (said === "enabled") return true;
    if (said === "disabled" || said === "off" || said === "none") return false;
  }
  return undefined;
}

/** Nothing while no runtime answers. One that doesn't say that it encrypts is taken for one that doesn't. */
export async function assertRuntimeHardened(baseUrl: string, fetchImpl = fetch): Promise<Hardening | undefined> {
  try {
    const answer = await fetchImpl(`${baseUrl}/health`, { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    if (!answer.ok) return undefined;
    return readHealthEncryption(await answer.json()) === true ? "ready" : "unhardened";
  } catch {
    return undefined;
  }
}

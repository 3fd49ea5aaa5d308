import { createHash, randomInt } from "node:crypto";
import { withoutTrailingSlashes } from "@plenvaro/contracts/cloud/addresses";
import { z } from "zod";
import { callCloud, CLOUD_TIMEOUT_MS, type CloudLink } from "../assembly/cloud-link.ts";

/** Without those that are mistaken for each other. */
const CODE_CHARACTERS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
const CODE_LENGTH = 8;

const Resolved = z.object({ data: z.object({ url: z.url({ protocol: /^https?$/ }) }) });

/** It only finds the brand's address, and lets nobody in. */
export function newTeamCode(): string {
  return Array.from({ length: CODE_LENGTH }, () => CODE_CHARACTERS[randomInt(CODE_CHARACTERS.length)]).join("");
}

/** Whether the cloud has stored it. */
export async function registerCode(link: CloudLink, code: string, expires_at: string): Promise<boolean> {
  const json = { code_hash: teamCodeHash(code), expires_at };
  return callCloud(link, "/v1/team/codes", { json }).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** The entry address of the brand whose code it is. It needs no link: whoever asks is still a stranger. */
export async function resolveTeamCode(cloudBase: string, code: string): Promise<string | undefined> {
  try {
    const response = await fetch(`${cloudBase}/v1/team/codes/resolve`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ code: code.trim().toUpperCase() }),
      redirect: "error",
      signal: AbortSignal.timeout(CLOUD_TIMEOUT_MS),
    });
    return response.ok ? withoutTrailingSlashes(Resolved.parse(await response.json()).data.url) : undefined;
  } catch {
    // The person is told to check both the code and the network.
    return undefined;
  }
}

function teamCodeHash(code: string): string {
  return createHash("sha256").update(code).digest("hex");
}

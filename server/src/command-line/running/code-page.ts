import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { childEnv } from "@quorvane-ai/kiv-subprocess";

const TIMEOUT_MS = 5_000;

let known: Promise<number | undefined> | undefined;

/** In which the command interpreter of Windows writes its own messages. Elsewhere, tools write UTF-8. */
export function consoleCodePage(): Promise<number | undefined> {
  return (known ??= process.platform === "win32" ? askedFor("chcp.com") : Promise.resolve(undefined));
}

/** The answer is in the system's language, and the number is its only one. */
export async function askedFor(program: string): Promise<number | undefined> {
  const options = { env: childEnv(), timeout: TIMEOUT_MS, windowsHide: true, encoding: "latin1" } as const;
  const answer = await promisify(execFile)(program, options).catch(() => undefined);
  return Number(/\d+/.exec(answer?.stdout ?? "")?.[0]) || undefined;
}

/*
 * Runs the driver's check command and turns its output into one row for each permission, with a
 * hint on how to grant what is refused. The JSON report on standard output decides which rows
 * there are and whether they pass; the text on standard error only supplies their wording. A
 * failed run is reported in the result and not thrown.
 */
import { execFile } from "node:child_process";
import type { PermissionRow, SelfCheckResult } from "@plenvaro/api/routes/computer/computer-use";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const CHECK_TIMEOUT_MS = 30_000;

/** By platform and permission. */
const FIXES = new Map([
  ["darwin/accessibility", "打开「系统设置 → 隐私与安全性 → 辅助功能」，勾上 Plenvaro。"],
  ["darwin/screen_recording", "打开「系统设置 → 隐私与安全性 → 屏幕录制」，勾上 Plenvaro，再重开一次。"],
  ["linux/accessibility", "在系统设置里打开辅助功能，再重新登录桌面。"],
  ["linux/screen_recording", "在登录了桌面的会话里启动 Plenvaro，并在系统询问时允许共享屏幕。"],
  ["win32/accessibility", "用登录桌面的那个用户启动 Plenvaro，不要作为系统服务运行。"],
]);

export function driverArgs(platform: string): string[] {
  return ["--platform", platform];
}

/** The driver prints its report as JSON on standard output, and says the same in words on standard error. */
export async function runSelfCheck(driver: { driverPath: string; args: string[]; platform: string }) {
  // This promise has no reject path: after a non-zero exit or the 30-second kill, the output
  // printed so far is still parsed and shown.
  const { promise, resolve } = Promise.withResolvers<{ failure: Error | null; report: string; text: string }>();
  const options = { env: childEnv(), timeout: CHECK_TIMEOUT_MS, killSignal: "SIGKILL", windowsHide: true } as const;
  execFile(driver.driverPath, [...driver.args, "check"], options, (failure, report, text) => {
    resolve({ failure, report, text });
  });
  const { failure, report, text } = await promise;
  const checks = permissionRows(parseReport(report), text, driver.platform);
  const raw = `${report}\n${text}`.trim();
  // Having no rows outweighs a bad exit. A run that ends well with at least one row leaves detail
  // null, and without that ok can't be true, even if each row passes.
  const detail = checks.length === 0 ? "驱动没有给出自检结果" : failure && "驱动的自检没有正常结束";
  const ok = !detail && checks.every((row) => row.ok);
  return { ran: true, ok, checks, ...(raw && { raw }), ...(detail && { detail }) } satisfies SelfCheckResult;
}

export function permissionRows(
  structured: unknown,
  text: string,
  platform: string = process.platform,
): PermissionRow[] {
  const lines = text.split("\n").map((line) => line.trim());
  return Object.entries(isRecord(structured) ? structured : {}).flatMap(([member, ok]) => {
    if (typeof ok !== "boolean") return [];
    const name = member.replaceAll("_", " ");
    // For the member screen_recording this takes the first line that mentions "screen recording"
    // in whatever case. Without such a line the detail reads "screen_recording: false".
    const detail = lines.find((line) => line.toLowerCase().includes(name.toLowerCase())) ?? `${member}: ${ok}`;
    const fix = ok ? undefined : FIXES.get(`${platform}/${member}`);
    return { name, ok, detail, ...(fix && { fix }) };
  });
}

function parseReport(report: string): unknown {
  try {
    return JSON.parse(report);
  } catch {
    // The result says that there was none, and shows what was printed.
    return undefined;
  }
}

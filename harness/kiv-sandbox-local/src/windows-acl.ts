import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { Context } from "@quorvane-ai/trellon";

/** A right to write that was given to nobody but sandboxed commands. */
export interface AclGrant {
  /** Who has the right, in the text form of Windows. */
  readonly writeSid: string;
  /** Revokes the grant, unless it is a permanent one. */
  dispose(): Promise<void>;
}

/** Changes access control lists, and knows the program that runs commands under a restricted token. */
export interface WindowsAcl {
  /** The program and its leading arguments. Empty when it can't be started. */
  readonly runnerInvocation: readonly string[];
  /** Tells models how to find out why this sandbox denies something. */
  readonly diagnosisSkill: { readonly name: string; readonly description: string; readonly content: string };
  /** The grant is permanent: it outlives its disposal, and is reused the next time. */
  grantWorkspace(directory: string): Promise<AclGrant>;
  /** Grants a fresh directory to a fresh writer. */
  grantTemporary(directory: string, writableDirectories: readonly string[]): Promise<AclGrant>;
}

export interface WindowsRunnerOptions {
  readonly workspace: string;
  readonly temp: string;
  readonly mode: SandboxMode;
  readonly writeSid?: string | undefined;
  readonly tempWriteSid?: string | undefined;
}

export function windowsRunnerArgs({ workspace, temp, mode, writeSid, tempWriteSid }: WindowsRunnerOptions): string[] {
  const required = ["--workspace", workspace, "--temp", temp, "--mode", mode];
  return [
    ...required,
    ...(writeSid === undefined ? [] : ["--write-sid", writeSid]),
    ...(tempWriteSid === undefined ? [] : ["--temp-write-sid", tempWriteSid]),
  ];
}

/** Where models find instructions. */
interface SkillRegistry {
  register(skill: WindowsAcl["diagnosisSkill"] & { readonly source: string }): unknown;
}

/** Offers the skill as long as there is somewhere to offer it. */
export function registerDiagnosisSkill(ctx: Context, { diagnosisSkill }: WindowsAcl): void {
  ctx.inject(["skills"], (inner) => {
    (inner.get("skills") as SkillRegistry).register({ ...diagnosisSkill, source: "bundled" });
  });
}

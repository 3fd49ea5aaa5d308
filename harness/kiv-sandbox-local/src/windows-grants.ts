/*
 * Gives sandboxed commands on Windows their right to write, and takes it back at the end. Outside
 * read-only mode, prepare() needs two grants, one for the workspace and one for a new temporary
 * directory, and keeps both as promises in maps, by workspace. revoke() empties the maps, disposes
 * of the grants and deletes the directories. When a grant fails, prepare() rejects with a
 * SandboxPreparationError, so confine() gives out no command line.
 */
import { SandboxPreparationError, type SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AclGrant, WindowsAcl, WindowsRunnerOptions } from "./windows-acl.ts";

interface TemporaryDirectory {
  readonly path: string;
  readonly grant: AclGrant;
}

/** What sandboxed commands on Windows have been allowed to write, by workspace. */
export class WindowsGrants {
  private readonly acl: WindowsAcl;
  /**
   * Promises and not results, so that calls that overlap share one grant. The key is the path as
   * given: two spellings of one directory count as two workspaces.
   */
  private readonly workspaceGrants = new Map<string, Promise<AclGrant>>();
  private readonly tempCapabilities = new Map<string, Promise<TemporaryDirectory>>();

  constructor(acl: WindowsAcl) {
    this.acl = acl;
  }

  /** Makes the workspace and a private temporary directory writable, if the policy says so. */
  async prepare({ mode, workspaceRoot }: SandboxPolicy): Promise<WindowsRunnerOptions> {
    // Without a write SID, the command can't write, whatever was granted before.
    if (mode === "read-only") return { workspace: workspaceRoot, temp: tmpdir(), mode };
    const workspace = await once(this.workspaceGrants, workspaceRoot, () => this.grantWorkspace(workspaceRoot));
    // Comes second, so no directory is made when the workspace grant fails. If this step fails,
    // the workspace grant stays in its map for the next try. Later commands in the same workspace
    // get the same directory.
    const temporary = await once(this.tempCapabilities, workspaceRoot, () => this.openTemporary(workspaceRoot));
    return {
      workspace: workspaceRoot,
      temp: temporary.path,
      mode,
      writeSid: workspace.writeSid,
      tempWriteSid: temporary.grant.writeSid,
    };
  }

  /** Takes every step, whatever fails, and answers with the failures. */
  async revoke(): Promise<unknown[]> {
    // Waits for grants that are still being made, so that they are disposed of too. Failed ones
    // left nothing to dispose of.
    const workspaces = await fulfilled(this.workspaceGrants.values());
    const temporaries = await fulfilled(this.tempCapabilities.values());
    this.workspaceGrants.clear();
    this.tempCapabilities.clear();
    const failures: unknown[] = [];
    const attempt = async (step: () => Promise<void>): Promise<void> => {
      await step().catch((error: unknown) => failures.push(error));
    };
    for (const grant of workspaces) await attempt(() => grant.dispose());
    for (const { grant } of temporaries) await attempt(() => grant.dispose());
    // Comes last, so that each directory is still there while its grant is disposed of.
    for (const { path } of temporaries) await attempt(() => rm(path, { recursive: true, force: true }));
    return failures;
  }

  private async grantWorkspace(directory: string): Promise<AclGrant> {
    try {
      return await this.acl.grantWorkspace(directory);
    } catch (error) {
      throw aclPreparationFailure("workspace grant", error);
    }
  }

  private async openTemporary(workspaceRoot: string): Promise<TemporaryDirectory> {
    // Declared outside the try block, so that the catch block knows whether there is a directory
    // to delete.
    let path: string | undefined;
    try {
      path = await mkdtemp(join(tmpdir(), "kiv-sandbox-"));
      return { path, grant: await this.acl.grantTemporary(path, [workspaceRoot]) };
    } catch (error) {
      const cleanupFailures: unknown[] = [];
      if (path !== undefined) {
        await rm(path, { recursive: true, force: true }).catch((failure: unknown) => cleanupFailures.push(failure));
      }
      throw aclPreparationFailure("temporary directory grant", error, cleanupFailures);
    }
  }
}

export function aclPreparationFailure(
  step: string,
  error: unknown,
  cleanupFailures: readonly unknown[] = [],
): SandboxPreparationError {
  const failed = cleanupFailures.length > 0 ? `${step} failed and its cleanup also failed` : `${step} failed`;
  const reason = error instanceof Error ? error.message : String(error);
  // If the cleanup fails too, the cause holds both errors, the grant's first. The message gives
  // only the grant's reason.
  const cause =
    cleanupFailures.length > 0
      ? new AggregateError([error, ...cleanupFailures], `sandbox-local windows-acl ${failed}`)
      : error;
  return new SandboxPreparationError(
    `sandbox-local: windows-acl ${failed}: ${reason}. The command did not run; check that the current user can change permissions on the workspace and temp directories, or run with danger-full-access.`,
    { cause },
  );
}

/** The value under a key, made by the first who asks. A failure is forgotten, so that the next one tries again. */
function once<Value>(values: Map<string, Promise<Value>>, key: string, make: () => Promise<Value>): Promise<Value> {
  const known = values.get(key);
  if (known) return known;
  const made = make();
  values.set(key, made);
  // Callers still get the rejection through `made`; this handler only removes the entry.
  made.catch(() => values.delete(key));
  return made;
}

async function fulfilled<Value>(promises: Iterable<Promise<Value>>): Promise<Value[]> {
  const outcomes = await Promise.allSettled(promises);
  return outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
}

import {
  physicalPath,
  type SandboxPolicy,
  SandboxUnavailableError,
  writableRootsOf,
} from "@quorvane-ai/kiv-sandbox-policy";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { tmpdir } from "node:os";
import { bwrapPlaceArgs, bwrapProfileArgs, bwrapProgram } from "./bubblewrap.ts";
import { assertUsable, Config, type SandboxConfig } from "./config.ts";
import type { ConfineOptions, Confinement, SandboxProvider } from "./confinement.ts";
import { landlockLauncher, landlockProfileArgs } from "./landlock.ts";
import { succeeds } from "./probe.ts";
import { PLATFORM_CHAINS, type ProbeResult, type Rung, STATIC_ENFORCEMENT, type Verdict } from "./rung.ts";
import { RUNNER_TRAITS } from "./runner-traits.ts";
import { seatbeltProfileArgs } from "./seatbelt.ts";
import { STATUS_PROTOCOLS } from "./status-pipe.ts";
import { registerDiagnosisSkill, type WindowsAcl, windowsRunnerArgs } from "./windows-acl.ts";
import { WindowsGrants } from "./windows-grants.ts";

/** Takes the place of what a provider finds on its host. */
export interface SandboxOverrides {
  readonly platform?: NodeJS.Platform;
  readonly chain?: readonly Rung[];
  readonly probes?: Partial<Record<Rung, () => Promise<ProbeResult>>>;
  readonly windowsAcl?: WindowsAcl;
}

/** Confines commands with what this machine has for it. In every sandbox they can read all files. */
export class LocalSandboxProvider extends Service implements SandboxProvider {
  static readonly Config = Config;

  private readonly config: SandboxConfig;
  private readonly overrides: SandboxOverrides;
  private readonly chain: readonly Rung[];
  private readonly grants: WindowsGrants | undefined;
  private verdict: Promise<Verdict> | undefined;

  constructor(ctx: Context, config: SandboxConfig, overrides: SandboxOverrides = {}) {
    assertUsable(config);
    super(ctx, "sandbox");
    const { platform = process.platform, chain = PLATFORM_CHAINS[platform] ?? [], windowsAcl } = overrides;
    const hasOwnRunner = config.runnerCommand.length > 0;
    this.config = config;
    this.overrides = overrides;
    // A configured runner is like the platform's first choice, and nothing stands in for it.
    this.chain = hasOwnRunner ? chain.slice(0, 1) : chain;
    if (!windowsAcl) return;
    this.grants = new WindowsGrants(windowsAcl);
    if (!hasOwnRunner) registerDiagnosisSkill(ctx, windowsAcl);
    ctx.effect(() => () => this.revokeAclGrants(), "sandbox.revokeAclGrants()");
  }

  async confine(
    argv: readonly string[],
    policy: SandboxPolicy,
    signal?: AbortSignal,
    { cwd, hasStatusPipe = false }: ConfineOptions = {},
  ): Promise<Confinement> {
    const verdict = await waitFor(this.chainVerdict(), signal);
    if (verdict === "unavailable") throw new SandboxUnavailableError(policy.mode);
    const { runner, enforcement } = verdict;
    const [program, ...profile] = await this.runnerArgv(runner, policy);
    if (program === undefined) throw new SandboxUnavailableError(policy.mode, `there is no ${runner} runner`);
    const place = runner === "bwrap" ? bwrapPlaceArgs(policy.mode, cwd) : [];
    const { denialSignatures, failureRules } = RUNNER_TRAITS[runner];
    const { runnerCommand, runnerFailureSignatures } = this.config;
    const isConfigured = runnerCommand.length > 0;
    const status = hasStatusPipe && !isConfigured ? STATUS_PROTOCOLS[runner] : undefined;
    const { options = [], prefix = [] } = status ?? {};
    return {
      argv: [program, ...profile, ...place, ...options, "--", ...prefix, ...argv],
      enforcement,
      denialSignatures,
      runnerFailureRules: isConfigured ? [{ fatalSignatures: runnerFailureSignatures }] : failureRules,
      ...(status && { hasStarted: status.hasStarted }),
      // SIGTERM ends bubblewrap, and --die-with-parent then kills the sandbox, so there is no grace period to lose. During
      // the setup that isn't armed yet: the sandbox's init process ignores the signal and goes on to start the command.
      killAtOnce: runner === "bwrap" && !isConfigured,
    };
  }

  /** Stays the same for the provider's life, so that each rung is tried once at most. */
  chainVerdict(): Promise<Verdict> {
    return (this.verdict ??= this.walkChain());
  }

  async probeRunner(runner: Rung): Promise<ProbeResult> {
    const replacement = this.overrides.probes?.[runner];
    if (replacement) return replacement();
    const policy: SandboxPolicy = { mode: "read-only", workspaceRoot: tmpdir() };
    const nothing = runner === "windows-acl" ? ["cmd", "/c", "exit", "0"] : ["true"];
    const [program, ...profile] = await this.runnerArgv(runner, policy);
    if (program === undefined) return "unusable";
    const works = await succeeds([program, ...profile, "--", ...nothing], this.config.probeTimeoutMs);
    // Landlock leaves the modes, owners and times of files out.
    return works ? (STATIC_ENFORCEMENT[runner] ?? "partial") : "unusable";
  }

  /** What goes in front of a command: the runner program and its arguments for the policy. */
  async runnerArgv(runner: Rung, policy: SandboxPolicy): Promise<string[]> {
    const roots = physicalPaths(writableRootsOf(policy));
    const program = (own: readonly string[]): readonly string[] =>
      this.config.runnerCommand.length > 0 ? this.config.runnerCommand : own;
    switch (runner) {
      case "bwrap":
        return [...program([bwrapProgram()]), ...bwrapProfileArgs(policy.mode, roots)];
      case "landlock":
        return [...program(landlockLauncher()), ...landlockProfileArgs(policy.mode, roots)];
      case "seatbelt": {
        const temporary = policy.mode === "read-only" ? [] : physicalPaths(["/tmp", tmpdir()]);
        return [...program(["/usr/bin/sandbox-exec"]), ...seatbeltProfileArgs([...roots, ...temporary])];
      }
      case "windows-acl": {
        const invocation = program(this.overrides.windowsAcl?.runnerInvocation ?? []);
        if (invocation.length === 0) return [];
        const { mode, workspaceRoot: workspace } = policy;
        const options = (await this.grants?.prepare(policy)) ?? { workspace, temp: tmpdir(), mode };
        return [...invocation, ...windowsRunnerArgs(options)];
      }
    }
  }

  private async walkChain(): Promise<Verdict> {
    const [only, ...others] = this.chain;
    const known = only && others.length === 0 ? STATIC_ENFORCEMENT[only] : undefined;
    if (only && known) return { runner: only, enforcement: known };
    for (const runner of this.chain) {
      const enforcement = await this.probeRunner(runner);
      if (enforcement !== "unusable") return { runner, enforcement };
    }
    return "unavailable";
  }

  private async revokeAclGrants(): Promise<void> {
    const failures = (await this.grants?.revoke()) ?? [];
    if (failures.length === 0) return;
    const { logger } = this.ctx;
    logger.warn(`sandbox-local: windows-acl grant cleanup completed with ${failures.length} failure(s)`);
    for (const failure of failures) logger.warn(failure);
  }
}

/** Sandboxes know directories by their physical paths. What isn't there can't be written to. */
function physicalPaths(paths: readonly string[]): string[] {
  return paths.flatMap((path) => physicalPath(path) ?? []);
}

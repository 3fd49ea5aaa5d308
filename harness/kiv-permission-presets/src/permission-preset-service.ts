import type { AgentSource } from "@quorvane-ai/kiv-agent";
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-shell";
import type { ApprovalPolicy } from "@quorvane-ai/kiv-user-approval";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { permissionCommand } from "./permission-command.ts";
import { EMPTY_PERMISSION_STATE, permissionProjection, type PermissionState } from "./permission-state.ts";
import {
  AUTO_PRESET,
  CUSTOM_OPTION,
  DEFAULT_PRESETS,
  optionOf,
  type PresetOption,
  presetSchema,
  type PresetSpec,
} from "./preset.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    permissionPresets: PermissionPresetService;
  }
  interface Events {
    /** Another choice of presets is offered. */
    "permission-presets/catalog-changed"(): unknown;
  }
}

/** Names for what a session may do, so that people choose one thing instead of two. */
export class PermissionPresetService extends Service {
  static readonly inject = ["sandboxPolicy", "sessionProjections", "shell"];
  static readonly Config = Schema.object({
    presets: Schema.dict(presetSchema)
      .default({ ...DEFAULT_PRESETS })
      .description("The presets by name, in the order in which they are offered."),
    defaultPreset: Schema.string()
      .volatile()
      .description("For new sessions; by default the preset that the other settings amount to."),
  }).default({});

  private readonly presets: Readonly<Record<string, PresetSpec>>;
  private readonly defaultPreset: { get(): string | null | undefined };
  private readonly inferredDefault: string;
  private readonly standingMode: SandboxMode;
  private admitAuto: (() => void) | undefined;
  /** There from the activation on. */
  declare private states: ProjectionHandle<PermissionState>;

  constructor(ctx: Context, { presets, defaultPreset }: Resolved<typeof PermissionPresetService.Config>) {
    super(ctx, "permissionPresets");
    assertNotReserved(presets);
    this.presets = presets;
    this.defaultPreset = defaultPreset;
    this.standingMode = standingModeOf(ctx);
    this.inferredDefault = this.derive(EMPTY_PERMISSION_STATE);
    if ((this.defaultPreset.get() ?? this.inferredDefault) === "custom") {
      throw new Error(
        "permission: composed sandbox and approval defaults match no preset; configure defaultPreset explicitly",
      );
    }
    // Fails when there is no such preset.
    this.defaultSettings();
  }

  override async [Service.init](): Promise<void> {
    this.states = await this.ctx.sessionProjections.register(permissionProjection);
    this.ctx.on("agent/created", ({ agent, source }) => this.prepare(agent.session, source));
    this.ctx.inject(["commands"], (inner) => void inner.commands.register(permissionCommand(this)));
  }

  /**
   * Offers "auto" for as long as the calling plugin lives. `admit` is asked when a session chooses it or comes back with
   * it, and refuses by throwing.
   */
  registerAuto(admit: () => void): () => Promise<void> {
    return this.ctx.effect(() => {
      if (this.admitAuto) throw new Error('permission: preset "auto" is already registered');
      this.admitAuto = admit;
      this.announceCatalog();
      return () => {
        this.admitAuto = undefined;
        this.announceCatalog();
      };
    }, "permissionPresets.registerAuto()");
  }

  /** The preset that a state amounts to, or "custom". */
  derive(state: PermissionState): string {
    const { sandbox, approval } = this.effective(state);
    const matches = (spec: PresetSpec | undefined): boolean => spec?.sandbox === sandbox && spec.approval === approval;
    const { preset } = state;
    if (preset != null && matches(this.find(preset))) return preset;
    return Object.keys(this.presets).find((name) => matches(this.presets[name])) ?? "custom";
  }

  /** The session's preset, or "custom". */
  current(session: Session): string {
    return this.derive(this.states.stateOf(session));
  }

  /** What can be chosen, in the order in which it is offered. */
  names(): string[] {
    return [...Object.keys(this.presets), ...(this.admitAuto ? ["auto"] : [])];
  }

  optionOf(name: string): PresetOption {
    return name === "custom" ? CUSTOM_OPTION : optionOf(name, this.specOf(name));
  }

  /** Makes the session use a preset. Changes only what differs. `setApproval` sets the session's approval policy. */
  apply(session: Session, name: string, setApproval: (policy: ApprovalPolicy) => void): void {
    const spec = this.specOf(name);
    if (name === "auto") this.admitAuto?.();
    const { sandbox, approval } = this.effective(this.states.stateOf(session));
    if (this.current(session) !== name) session.append("permission/preset", { preset: name });
    if (spec.sandbox !== sandbox) this.ctx.sandboxPolicy.setMode(session, spec.sandbox);
    if (spec.approval !== approval) setApproval(spec.approval);
  }

  defaultSettings(): { readonly defaultPreset: string } {
    const defaultPreset = this.defaultPreset.get() ?? this.inferredDefault;
    if (!Object.hasOwn(this.presets, defaultPreset)) {
      throw new Error(`permission: unknown default preset "${defaultPreset}"`);
    }
    return { defaultPreset };
  }

  /** Before a session's agent begins to work. A failure keeps the agent from being made. */
  private prepare(session: Session, source: AgentSource): void {
    if (this.current(session) === "auto") this.admitAuto?.();
    // Without a configured default, the settings that a session has by itself are the default.
    if (this.defaultPreset.get() == null) return;
    const { preset, sandbox, approval } = this.states.stateOf(session);
    const hasChosen = (preset ?? sandbox ?? approval) != null;
    // A default that has changed since must give no old session, and no child of one, more rights.
    if (hasChosen || source === "resume" || session.header.parentSession !== undefined) return;
    this.apply(session, this.defaultSettings().defaultPreset, (policy) =>
      session.append("approval/policy", { policy }),
    );
  }

  private effective({ sandbox, approval }: PermissionState): { readonly sandbox: string; readonly approval: string } {
    return {
      sandbox: sandbox ?? this.standingMode,
      approval: approval ?? this.ctx.get("approval")?.config.policy ?? "ask",
    };
  }

  private specOf(name: string): PresetSpec {
    const spec = this.find(name);
    if (!spec) throw new Error(`permission: unknown preset "${name}"`);
    return spec;
  }

  private find(name: string): PresetSpec | undefined {
    if (name === "auto") return this.admitAuto && AUTO_PRESET;
    return Object.hasOwn(this.presets, name) ? this.presets[name] : undefined;
  }

  private announceCatalog(): void {
    const { events, logger } = this.ctx;
    for (const listener of events.dispatch("emit", ["permission-presets/catalog-changed"])) {
      Promise.try(listener).catch((error: unknown) => {
        const reason = error instanceof Error ? error.message : String(error);
        logger.warn("%s", `permission: catalog-changed listener failed: ${reason}`);
      });
    }
  }
}

function assertNotReserved(presets: object): void {
  if (Object.hasOwn(presets, "custom")) {
    throw new Error(
      'permission: "custom" is reserved for the derived not-a-preset state and cannot name a table entry',
    );
  }
  if (Object.hasOwn(presets, "auto")) {
    throw new Error('permission: "auto" is reserved and cannot name a configured preset');
  }
}

/** The mode in which the shell runs commands of sessions that have chosen none. */
function standingModeOf(ctx: Context): SandboxMode {
  const { sandboxMode } = ctx.shell;
  if (sandboxMode !== undefined) return sandboxMode;
  throw new Error(
    "permission: the mounted bash executor does not confine (no sandboxMode) — presets bundle a sandbox mode, so composing this plugin over an unconfined executor is a misconfiguration",
  );
}

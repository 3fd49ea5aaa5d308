/*
 * Defines what a preset is made of, the schema that configured ones must meet, the built-in ones,
 * and the shape in which clients get them. The service looks specs up by name and turns them into
 * options with `optionOf`.
 */
import { SANDBOX_MODES, type SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { APPROVAL_POLICIES, type ApprovalPolicy } from "@quorvane-ai/kiv-user-approval";
import { Schema } from "@quorvane-ai/plaxen";

/** A sandbox mode and an approval policy that people choose together. */
export interface PresetSpec {
  readonly sandbox: SandboxMode;
  readonly approval: ApprovalPolicy;
  /** What people see instead of the name. */
  readonly name?: string | null | undefined;
  readonly description?: string | null | undefined;
}

export const presetSchema = Schema.object({
  sandbox: Schema.union(SANDBOX_MODES).required(),
  approval: Schema.union(APPROVAL_POLICIES).required(),
  name: Schema.string(),
  description: Schema.string(),
}).required();

/** A preset as clients offer it. */
export interface PresetOption {
  readonly value: string;
  readonly name: string;
  readonly description?: string;
}

/**
 * Stands for settings that match no preset. It can be shown as the current state, but `names`
 * doesn't offer it and `apply` rejects it as unknown.
 */
export const CUSTOM_OPTION: PresetOption = {
  value: "custom",
  name: "Custom",
  description: "Current sandbox and approval settings do not match a preset.",
};

/** Something else than a person looks at each call, so people aren't asked. */
export const AUTO_PRESET: PresetSpec = {
  sandbox: "workspace-write",
  approval: "never",
  name: "Auto",
  description: "Changes files in the workspace. Calls are reviewed automatically.",
};

/**
 * The order counts twice: presets are offered in it, and `derive` takes the first whose settings
 * match. A session in "workspace-write" with policy "ask" and no recorded preset thus amounts to
 * "workspace-write".
 */
export const DEFAULT_PRESETS: Readonly<Record<string, PresetSpec>> = {
  "read-only": {
    sandbox: "read-only",
    approval: "ask",
    name: "Read only",
    description: "Reads files. Asks before it changes anything.",
  },
  "workspace-write": {
    sandbox: "workspace-write",
    approval: "ask",
    name: "Workspace",
    description: "Changes files in the workspace. Asks before it goes beyond.",
  },
  "danger-full-access": {
    sandbox: "danger-full-access",
    approval: "never",
    name: "Full access",
    description: "Changes any file, without a sandbox and without asking.",
  },
};

/**
 * Without a name the key itself is shown. A null description leaves the property out entirely: {
 * sandbox, approval } under "look" gives just { value: "look", name: "look" }.
 */
export function optionOf(value: string, { name, description }: PresetSpec): PresetOption {
  return { value, name: name ?? value, ...(description != null && { description }) };
}

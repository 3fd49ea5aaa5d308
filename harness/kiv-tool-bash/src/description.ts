/*
 * Holds the tool description that a model reads for each shell language. Both are built in the
 * same order from shared sentences and a few of their own, for what differs: how the shell is run,
 * how its variables are written and how to guard against unset ones.
 */
import type { ShellLanguage } from "@quorvane-ai/kiv-shell";
import { MANAGED_PREFIX } from "@quorvane-ai/kiv-shell-env";

/**
 * The pieces carry no space at either end, since join puts one between them.
 */
const OUTPUT =
  "Long output is truncated to its tail; the full output is saved to a file whose path is reported when available. Provide `description` before `command` in the arguments.";
/**
 * The sentence after this one in each list speaks of "such paths" and means the computed paths
 * named here, so the two have to stay next to each other.
 */
const CARE =
  "Before any delete or move, verify that the resolved absolute target path is the intended one; never run it against a computed path you have not checked.";
/**
 * <mode> reaches the model as written; it stands for whichever mode the real message names and is
 * not filled in here.
 */
const SANDBOX =
  "Commands may run under a file sandbox; a blocked file operation is reported as `[sandbox: file access denied under <mode> mode]`, a policy denial: do not retry another way.";

/** What a model is told of the tool for each language. */
export const DESCRIPTIONS: Record<ShellLanguage, string> = {
  bash: [
    "Execute a bash command (`bash -c`) and return its stdout/stderr. Each call runs in a fresh shell; pass `workdir` instead of using `cd`.",
    `Managed \`$${MANAGED_PREFIX}*\` variables expose current harness environment facts.`,
    OUTPUT,
    CARE,
    "An unset variable expands to an empty string, so guard variables in such paths with `${VAR:?}`.",
    SANDBOX,
  ].join(" "),
  pwsh: [
    "Execute a PowerShell command and return its stdout/stderr. Each call runs in a fresh shell; pass `workdir` instead of changing the location.",
    `Managed \`$env:${MANAGED_PREFIX}*\` variables expose current harness environment facts.`,
    OUTPUT,
    CARE,
    "An unset variable expands to an empty string, so run `Set-StrictMode -Version Latest` before you use variables in such paths.",
    SANDBOX,
  ].join(" "),
};

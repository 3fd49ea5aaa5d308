import type { AutoUpgradeSwitch } from "@plenvaro/core/command-line";

/** An official command-line tool of a platform, as the npm registry has it. */
export interface CliTool {
  id: string;
  /** For people. */
  name: string;
  /** The command, which is also its key in the package's `bin` table. */
  bin: string;
  npm: string;
  /** The version or tag to install. Absent: "latest". */
  npm_tag?: string;
  version_args: readonly string[];
  /** Absent for a tool that nobody signs in to. */
  login_args?: readonly string[];
  autoupgrade_off?: AutoUpgradeSwitch;
  /** For every run, such as what switches its usage statistics off. */
  env?: Readonly<Record<string, string>>;
}

export const SHOPIFY_CLI: CliTool = {
  id: "shopify",
  name: "Shopify CLI",
  bin: "shopify",
  npm: "@shopify/cli",
  version_args: ["version"],
  login_args: ["auth", "login"],
  autoupgrade_off: { config_args: ["config", "autoupgrade", "off"] },
  env: { SHOPIFY_CLI_NO_ANALYTICS: "1" },
};

export const CLI_TOOLS: readonly CliTool[] = [SHOPIFY_CLI];

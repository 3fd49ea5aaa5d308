import { HarnessError } from "@quorvane-ai/kiv-error";

/** A plugin's contribution to the environment of commands can't be used. The message names the plugin's entry and the variable. */
export class ShellEnvError extends HarnessError {
  declare readonly code: "SHELL_ENV_INVALID_KEY" | "SHELL_ENV_INVALID_VALUE" | "SHELL_ENV_DUPLICATE_KEY";

  constructor(message: string, code: ShellEnvError["code"]) {
    super(message, code);
  }
}

/*
 * Looks up keys and credential files for the client. A name that can be a credential reference is
 * tried in the credentials service first, if there is one, and the launch environment answers when
 * that has no value.
 */
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { credentialRef, isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import type { Context } from "@quorvane-ai/trellon";

/** Where keys and credential files are looked for. */
export interface AuthContext {
  env(name: string): Promise<string | undefined>;
  fileExists(path: string): Promise<boolean>;
}

export function authContextFrom(ctx: Context): AuthContext {
  return {
    async env(name) {
      const stored = isCredentialRefName(name) ? await ctx.get("credentials")?.resolve(credentialRef(name)) : undefined;
      return stored?.value ?? launchEnvironmentOf(ctx).get(name)?.value;
    },
    // "~" and "~/a" are resolved against the home directory, while "~b/a" is taken literally. Any
    // failure of access, not just absence, answers false.
    fileExists: (path) =>
      access(path === "~" || path.startsWith("~/") ? join(homedir(), path.slice(2)) : path).then(
        () => true,
        () => false,
      ),
  };
}

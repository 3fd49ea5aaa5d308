import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import { LlmError } from "@quorvane-ai/kiv-llm/errors";
import type * as Semver from "semver";
import { APP_IDENTITY } from "./app-identity.ts";
import type { ListingEntry } from "./listing.ts";

/** Most models say nothing about versions. */
const semver = createLazyRequire<typeof Semver>("semver", import.meta.url);

/** Why this harness may not use a model that the provider lists. */
export type GateRefusal =
  | { readonly kind: "upgrade-required"; readonly requiredVersion: string }
  | { readonly kind: "unsupported" };

/**
 * Nothing when the model may be used. A model that the harness doesn't know has to say from which version on it works.
 * `problems` collects what is wrong with the listing itself.
 */
export function gateOf(
  { id, requirement }: ListingEntry,
  known: boolean,
  clientVersion: string,
  problems: string[],
): GateRefusal | undefined {
  if (requirement.kind === "none") return known ? undefined : { kind: "unsupported" };
  if (requirement.kind === "invalid" || semver().valid(requirement.version) === null) {
    problems.push(`model "${id}" declares an unreadable client requirement`);
    return { kind: "unsupported" };
  }
  const { version } = requirement;
  return semver().gte(clientVersion, version) ? undefined : { kind: "upgrade-required", requiredVersion: version };
}

export function refuseListedModel(model: string, refusal: GateRefusal | undefined): void {
  if (refusal === undefined) return;
  const current = `current version is ${APP_IDENTITY.version}`;
  if (refusal.kind === "upgrade-required") {
    throw new LlmError(
      `Quorvane model "${model}" requires Quorvane Harness ${refusal.requiredVersion} or later; ${current}`,
      "CLIENT_UPGRADE_REQUIRED",
    );
  }
  const message = `Quorvane model "${model}" is not supported by Quorvane Harness; ${current}`;
  throw new LlmError(message, "MODEL_UNSUPPORTED");
}

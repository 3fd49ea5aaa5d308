/*
 * Settings of the local sandbox, and the rules between them that the schema doesn't state. The
 * schema fills in what is left out, and the provider's constructor passes the result to
 * assertUsable() before it stores anything. The two runner settings go together: both empty, as by
 * default, or both filled.
 */
import { assertPositiveFinite } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

export const Config = Schema.object({
  runnerCommand: Schema.array(Schema.string().required())
    .default([])
    .description("Starts the sandbox program in place of the platform's own, which it has to be like: program first."),
  runnerFailureSignatures: Schema.array(Schema.string().required())
    .default([])
    .description("Texts by which an error message of that program is known."),
  // What a busy machine fails in time stays unusable for as long as the harness runs.
  probeTimeoutMs: Schema.number()
    .default(30_000)
    .description("How long to try out whether a sandbox works here, in milliseconds."),
}).default({});

export type SandboxConfig = Resolved<typeof Config>;

/** Fails unless the settings fit together. */
export function assertUsable({ runnerCommand, runnerFailureSignatures, probeTimeoutMs }: SandboxConfig): void {
  if (runnerCommand.length === 0 && runnerFailureSignatures.length > 0) {
    throw new Error("sandbox-local: runnerFailureSignatures requires runnerCommand");
  }
  if (runnerCommand.length > 0 && runnerFailureSignatures.length === 0) {
    throw new Error("sandbox-local: runnerCommand requires at least one runnerFailureSignatures entry");
  }
  // One bad entry is enough to fail. The trimmed text serves only the test: " denied: " passes and
  // keeps its spaces, "  " fails.
  if (runnerFailureSignatures.some((signature) => signature.trim() === "" || /[\r\n]/.test(signature))) {
    throw new Error("sandbox-local: runnerFailureSignatures entries must be non-empty single-line strings");
  }
  assertPositiveFinite("sandbox-local: probeTimeoutMs", probeTimeoutMs);
}

import { start } from "./start.ts";

const { root, failure } = await start(process.cwd());
// The plugin's log tells the reason.
if (failure) process.exitCode = 1;
// Not awaited: a plugin may take as long as it likes to start.
void root.loader.await().then(warnOfMissingServices);

/** A plugin that waits for a service says nothing itself. */
function warnOfMissingServices(): void {
  for (const { entry, outcome } of root.loader.inactive()) {
    if (outcome.kind === "failed" || outcome.missing.length === 0) continue;
    root.logger.warn("%s waits for services that nothing provides: %s", entry.fiber?.label, outcome.missing.join(", "));
  }
}

import { messageOf } from "@quorvane-ai/kiv-error";
import { SessionFormatUnsupportedMigrationError } from "./format-error.ts";
import type { SessionFormatMigration } from "./migration.ts";

/**
 * Reports a failure inside a migration as a log that can't be migrated, never as a corrupt one: the log was readable in
 * its own version, and it must be left for a build that can convert it.
 */
export function throwUnsupportedRefusal(
  migration: Pick<SessionFormatMigration, "name" | "fromVersion">,
  error: unknown,
  subject = "Session",
): never {
  if (error instanceof SessionFormatUnsupportedMigrationError) throw error;
  const detail = messageOf(error);
  throw new SessionFormatUnsupportedMigrationError(
    `${migration.name} refuses this format v${migration.fromVersion} ${subject}: ${detail}`,
    { cause: error },
  );
}

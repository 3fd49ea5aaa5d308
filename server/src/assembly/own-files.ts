import { IDEMPOTENCY_FILE, IDEMPOTENCY_MIGRATIONS, IDENTITY_FILE, IDENTITY_MIGRATIONS } from "@plenvaro/api";
import { ROLES_MIGRATIONS } from "@plenvaro/roles";
import { SECRETS_FILE, SECRETS_MIGRATIONS } from "../secrets/secret-store.ts";
import type { Feature } from "./feature.ts";
import { PROGRESS_FILE, PROGRESS_MIGRATIONS } from "./progress.ts";

export const ROLES_FILE = "roles.sqlite";
export const EVENTS_FILE = "events.db";
export const STARTUP_FILE = "startup.json";
export const KEYS_FILE = "keys.json";
export const HALT_FILE = "halt.json";
/** The data directory's lock is the file of this name with ".lock" after it. Nothing else may open that file. */
export const LOCKED_NAME = "server";
export const BRANDS_DIRECTORY = "brands";

/** What the assembly itself keeps in the data directory, declared as a feature declares its files. */
export const ASSEMBLY: Pick<Feature, "name" | "files"> = {
  name: "assembly",
  files: {
    // A power cut must not bring back a token or a right that was taken away.
    [IDENTITY_FILE]: { of: "shared", migrations: IDENTITY_MIGRATIONS, fullSync: true },
    [ROLES_FILE]: { of: "shared", migrations: ROLES_MIGRATIONS, fullSync: true },
    [SECRETS_FILE]: { of: "shared", migrations: SECRETS_MIGRATIONS },
    [PROGRESS_FILE]: { of: "shared", migrations: PROGRESS_MIGRATIONS },
    [EVENTS_FILE]: { of: "shared" },
    [STARTUP_FILE]: { of: "shared" },
    [IDEMPOTENCY_FILE]: { of: "machine", migrations: IDEMPOTENCY_MIGRATIONS },
    [KEYS_FILE]: { of: "machine" },
    [HALT_FILE]: { of: "machine" },
    [`${LOCKED_NAME}.lock`]: { of: "machine" },
  },
};

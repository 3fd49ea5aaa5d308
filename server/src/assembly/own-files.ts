import { IDEMPOTENCY_FILE, IDEMPOTENCY_MIGRATIONS, IDENTITY_FILE, IDENTITY_MIGRATIONS } from "@plenvaro/api";
import { EVENT_LOG_MIGRATIONS } from "@plenvaro/kernel";
import { ROLES_MIGRATIONS } from "@plenvaro/roles";
import { SECRETS_FILE, SECRETS_MIGRATIONS } from "../secrets/secret-store.ts";
import type { Feature } from "./feature.ts";
import { PROGRESS_FILE, PROGRESS_MIGRATIONS } from "./background/progress.ts";

export const ROLES_FILE = "roles.sqlite";
export const EVENTS_FILE = "events.db";
export const STARTUP_FILE = "startup.json";
export const KEYS_FILE = "keys.json";
export const HALT_FILE = "halt.json";
/** The data directory's lock is the file of this name with ".lock" after it. Nothing else may open that file. */
export const LOCKED_NAME = "server";
export const BRANDS_DIRECTORY = "brands";
/** Where the blobs lie when nothing else is set, and in every package. */
export const BLOBS_DIRECTORY = "blobs";

const OWN_COMPANY = "id IN (SELECT json ->> '$.org_id' FROM workspaces WHERE id = :ws)";
const OWN_PEOPLE = `id IN (
  SELECT person_id FROM memberships WHERE workspace_id = :ws
  UNION SELECT member.value ->> '$.person_id' FROM organizations, json_each(organizations.json, '$.members') AS member
  WHERE organizations.${OWN_COMPANY})`;

/** What the assembly itself keeps in the data directory, declared as a feature declares its files. */
export const ASSEMBLY: Pick<Feature, "name" | "files"> = {
  name: "assembly",
  files: {
    // A power cut must not bring back a token or a right that was taken away.
    [IDENTITY_FILE]: {
      of: "shared",
      migrations: IDENTITY_MIGRATIONS,
      fullSync: true,
      cloud: { logins: "DELETE FROM logins" },
      brandRows: {
        workspaces: "id = :ws",
        organizations: { common: OWN_COMPANY },
        people: { common: OWN_PEOPLE },
        // With any of these, a package could let a stranger in as somebody who is known here.
        person_email_aliases: false,
        invitations: false,
        logins: false,
        tokens: false,
      },
    },
    [ROLES_FILE]: {
      of: "shared",
      migrations: ROLES_MIGRATIONS,
      fullSync: true,
      brandRows: {
        workspace_policies: "id = :ws",
        role_copies: "json ->> '$.workspace_id' = :ws",
        counted_decisions: false,
      },
    },
    [SECRETS_FILE]: { of: "shared", migrations: SECRETS_MIGRATIONS, cloud: false, brandRows: false },
    [PROGRESS_FILE]: { of: "shared", migrations: PROGRESS_MIGRATIONS },
    [EVENTS_FILE]: { of: "shared", migrations: EVENT_LOG_MIGRATIONS },
    [`${BRANDS_DIRECTORY}/`]: { of: "shared" },
    [STARTUP_FILE]: { of: "shared" },
    [IDEMPOTENCY_FILE]: { of: "machine", migrations: IDEMPOTENCY_MIGRATIONS },
    [KEYS_FILE]: { of: "machine" },
    [HALT_FILE]: { of: "machine" },
    [`${LOCKED_NAME}.lock`]: { of: "machine" },
  },
};

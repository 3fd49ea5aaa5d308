/*
 * Opens the stores that features rest on and hands them over as one set. The halt file, event log
 * and secrets are addressed by path, while identity and roles use stores that the file owner
 * opens. Settling the startup brand comes last, because it looks in both identity and roles and
 * may create records there.
 */
import { createSqliteIdentity, IDENTITY_FILE } from "@plenvaro/api";
import { SqliteEventLog } from "@plenvaro/kernel";
import { BUNDLED_ROLES, createRoleStore, type RangeRef } from "@plenvaro/roles";
import { createSecretStore, SECRETS_FILE } from "../../secrets/secret-store.ts";
import { brandEvents } from "../brands/brand-events.ts";
import { settleStartup } from "./first-start.ts";
import { openHalt } from "./halt-file.ts";
import { EVENTS_FILE, HALT_FILE, ROLES_FILE } from "../own-files.ts";
import type { ServerOptions } from "../server-options.ts";
import type { Endings, FileOwner, Server } from "../server.ts";

export type Services = Pick<Server, "identity" | "roles" | "eventLog" | "secrets" | "halt" | "startup">;

/** What every feature rests on. */
export function openServices(
  base: FileOwner & Endings & Pick<Server, "clock" | "env" | "report" | "trace">,
  { secretsKey, haltFile }: ServerOptions,
): Services {
  const { clock } = base;
  const halt = openHalt(haltFile ?? base.pathOf(HALT_FILE), base);
  const eventLog = new SqliteEventLog({ dbPath: base.pathOf(EVENTS_FILE), clock });
  // The event log and the secret store open their files by path, not through `openStore`, so their
  // closing has to be registered here.
  base.onClose(() => eventLog.close());
  const identity = createSqliteIdentity({ store: base.openStore(IDENTITY_FILE), clock });
  const roles = createRoleStore({
    store: base.openStore(ROLES_FILE),
    packaged: BUNDLED_ROLES,
    clock,
    // `workspace_id` picks the brand's log and stays out of the payload. The append isn't awaited,
    // so the role store goes on without it.
    onRangeExpanded: ({ workspace_id, added, removed, ranges, ...cause }) =>
      void brandEvents({ eventLog, trace: base.trace }, workspace_id).append({
        type: "assignment.range_expanded",
        actor: { kind: "system", id: "roles" },
        payload: { ...cause, added: plain(added), removed: plain(removed), ranges: plain(ranges) },
      }),
  });
  const secrets = createSecretStore({ dbPath: base.pathOf(SECRETS_FILE), clock, key: secretsKey });
  base.onClose(() => secrets.close());
  return { halt, eventLog, identity, roles, secrets, startup: settleStartup(base, identity, roles) };
}

/**
 * Copies just these two fields, so nothing else that a range carries gets into the log.
 */
function plain(ranges: readonly RangeRef[]): { kind: string; id: string }[] {
  return ranges.map(({ kind, id }) => ({ kind, id }));
}

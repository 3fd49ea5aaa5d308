import type { EventEnvelope } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import type { Halt, ModuleRegistry, SqliteEventLog } from "@plenvaro/kernel";
import type { RoleStore } from "@plenvaro/roles";
import type { IdentityService } from "../identity/identity-service.ts";
import type { StreamOptions } from "../stream/protocol.ts";

/** What holds for the whole server. A feature's routes get their own port from the feature, not from here. */
export interface GatewayDeps {
  identity: IdentityService;
  roles: RolePort;
  eventLog: Pick<SqliteEventLog, "append" | "readSync" | "lastId">;
  halt: Halt;
  modules: Pick<ModuleRegistry, "health">;
  clock: Clock;
  /** The brand that the first start made. Its owners own the server. */
  startupWorkspaceId: string;
  /** Whether the event is about a card, or the change of a card, that reached this person. */
  isAboutCardOf(event: EventEnvelope, person_id: string): boolean;
  /** Across all brands, and counts only. */
  activity(): ActivityView;
  /** What was sent out and has an unknown outcome. */
  reconcile?(): ReconcileView;
  /** In shared mode. Gives the owner's address for the right code. */
  setupCode?: { redeem(code: string): string | undefined | Promise<string | undefined> } | undefined;
  /** For a failure whose cause the client isn't told. */
  report(what: string, error: unknown): void;
  options: GatewayOptions;
}

export interface GatewayOptions {
  sessionKey?: string | undefined;
  /** Asked each time, since the owner's address can change. */
  sessionOwnerEmail?(): string | undefined;
  sessionCookieName?: string | undefined;
  /** The server's public address: a page from there may use the session cookie. */
  serverUrl?: string | undefined;
  version?: string | undefined;
  instance?(): { pid?: number; port?: number | undefined };
  stream?: Partial<StreamOptions> | undefined;
}

export type RolePort = Pick<RoleStore, "assignments" | "can">;

export interface ActivityView {
  runs: number;
}

export interface ReconcileView {
  state: string;
  pending: number;
}

import type { GatewayApp, IdentityService } from "@plenvaro/api";
import type { Clock, JsonFile, JsonFileForm, Store } from "@plenvaro/core";
import type { Halt, SqliteEventLog } from "@plenvaro/kernel";
import type { RoleStore } from "@plenvaro/roles";
import type { Brand, BrandAnchor } from "./brand.ts";
import type { Feature } from "./feature.ts";

/** "live" has real connections, "demo" has stand-ins in their place, and "memory" keeps nothing. */
export type ExecutionMode = "live" | "demo" | "memory";

/** What a feature finds of the server as a whole. */
export interface Server extends FileOwner, Endings {
  readonly mode: ExecutionMode;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly clock: Clock;
  /** For mounts outside /v1. */
  readonly app: GatewayApp;
  readonly identity: IdentityService;
  readonly roles: RoleStore;
  readonly eventLog: SqliteEventLog;
  readonly halt: Halt;
  /** The brand that the first start made, and the person who owns the server. */
  readonly startup: { workspace_id: string } & BrandAnchor;
  readonly features: readonly Feature[];
  readonly brands: Brands;
  /** For links that leave the process. */
  baseUrl(): string;
  /** What a feature's `start` gave. Inside `start`, only earlier features have one. */
  shared<Shared>(feature: Feature<unknown, Shared>): Shared;
  /** Work for the whole server, on the timer of the jobs: once at the start, then every `everyMs`. */
  every(name: string, everyMs: number, run: (signal: AbortSignal) => unknown): void;
  /** For a failure that has no caller to be thrown at. */
  report(what: string, error: unknown): void;
}

export interface Brands {
  /** Installs none of its features. Refuses an id that is no brand's. */
  forWorkspace(workspace_id: string): Brand;
  /** Nothing for a brand that hasn't been used. */
  peek(workspace_id: string): Brand | undefined;
}

/** Opens the files that features have declared, and closes them at the end. */
export interface FileOwner {
  readonly directory: string;
  pathOf(file: string): string;
  openStore(file: string): Store;
  openJsonFile<Value>(file: string, form: JsonFileForm<Value>): JsonFile<Value>;
}

/** Every stop runs before any close. Closes run in reverse order, and one that throws skips no other. */
export interface Endings {
  /** For timers and pumps. */
  onStop(stop: () => unknown): void;
  onClose(close: () => unknown): void;
}

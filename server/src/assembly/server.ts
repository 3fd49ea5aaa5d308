import type { GatewayApp, IdentityService, RouteDeclaration, TraceScope } from "@plenvaro/api";
import type { Clock, JsonFile, JsonFileForm, Store } from "@plenvaro/core";
import type { Halt, SqliteEventLog } from "@plenvaro/kernel";
import type { RoleStore } from "@plenvaro/roles";
import type { SecretStore } from "../secrets/secret-store.ts";
import type { Brand, BrandAnchor } from "./brand.ts";
import type { Feature } from "./feature.ts";
import type { StandIns } from "./stand-ins.ts";

/** "live" has real connections, "demo" has stand-ins in their place, and "memory" keeps nothing. */
export type ExecutionMode = "live" | "demo" | "memory";

/** "local": only this computer can reach the server. "shared": nobody learns anything before signing in. */
export type LoginMode = "local" | "shared";

export type Environment = Readonly<Record<string, string | undefined>>;

/** For a failure that has no caller to be thrown at. */
export type Report = (what: string, error: unknown) => void;

/** What a feature finds of the server as a whole. */
export interface Server extends FileOwner, Endings {
  readonly mode: ExecutionMode;
  /** Each member that is there takes the place of a real connection. */
  readonly standIns: Partial<StandIns>;
  readonly loginMode: LoginMode;
  readonly env: Environment;
  readonly clock: Clock;
  /** For mounts outside /v1, which a feature makes in its `start`. */
  readonly app: GatewayApp;
  /** Knows the trace id of the request that is being served. */
  readonly trace: TraceScope;
  readonly identity: IdentityService;
  readonly roles: RoleStore;
  readonly eventLog: SqliteEventLog;
  readonly halt: Halt;
  /** For credentials of the server itself. A brand's are reached through the brand. */
  readonly secrets: SecretStore;
  readonly atRest: AtRest;
  /** The brand that the first start made, and the person who owns the server. */
  readonly startup: { workspace_id: string } & BrandAnchor;
  readonly features: readonly Feature[];
  readonly brands: Brands;
  /** As it is now: linking a cloud account changes it. */
  ownerEmail(): string;
  /** For links that leave the process. */
  baseUrl(): string;
  /** Where this computer reaches it. */
  localUrl(): string;
  /** Of the whole API, in the router's order. It loads every route module, so it is not for a `start`. */
  routeDeclarations(): Promise<readonly RouteDeclaration[]>;
  /** What a feature's `start` gave. Inside `start`, only earlier features have one. */
  shared<Shared>(feature: Feature<unknown, Shared>): Shared;
  /** For what must not begin before every feature has started and the port is bound. */
  onListening(begin: (bound: { host: string; port: number }) => void): void;
  /** A chore of the whole server: once at the start, then every `everyMs`. Work for a brand is a feature's job. */
  every(name: string, everyMs: number, run: (signal: AbortSignal) => unknown): void;
  /** For a feature with a beat of its own: runs what is due by the clock, without waiting for that beat. */
  onCatchUp(catchUp: () => Promise<unknown>): void;
  readonly report: Report;
}

/** What seals the stores. A rotation changes the key, so nobody keeps a copy of it. */
export interface AtRest {
  key: Uint8Array | undefined;
  /** Of the server and of all brands, by path. */
  readonly openStores: Map<string, Store>;
}

export interface Brands {
  /** Installs none of its features. Refuses an id that is no brand's. */
  forWorkspace(workspace_id: string): Brand;
  /** Nothing for a brand that hasn't been used. */
  peek(workspace_id: string): Brand | undefined;
  /** Of all brands, used or not. */
  ids(): string[];
  /** Ends what the brand has installed and opened. Its next use builds it anew. */
  dispose(workspace_id: string): Promise<void>;
}

/** Opens the files that features have declared, each once however often it is asked for, and closes them at the end. */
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

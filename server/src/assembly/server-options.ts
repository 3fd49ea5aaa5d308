import type { GatewayDeps } from "@plenvaro/api";
import type { Clock } from "@plenvaro/core";
import type { Feature } from "./feature.ts";
import type { Environment, LoginMode, Report } from "./server.ts";
import type { StandIns } from "./stand-ins.ts";

export interface ServerOptions {
  /** The caller holds its lock. Without one the server keeps nothing: its files go when it closes. */
  dataDir?: string;
  /** They alone make the server a demo. */
  standIns?: StandIns;
  loginMode?: LoginMode;
  /** Redeems the owner's setup code, in shared mode. */
  setupCode?: GatewayDeps["setupCode"];
  /** Without one, nobody can exchange it for a session. */
  sessionKey?: string | undefined;
  /** Without one no credential can be stored, and records are stored as they are. */
  secretsKey?: string | undefined;
  haltFile?: string;
  /** The workstation. Without one, no page is served. */
  staticDir?: string;
  env?: Environment;
  clock?: Clock;
  features?: readonly Feature[];
  report?: Report;
}

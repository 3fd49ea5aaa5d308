import { FixedClock } from "@plenvaro/kernel";
import type { RunningServer } from "../assembly/create-server.ts";
import type { Feature } from "../assembly/feature.ts";
import { FEATURES } from "../assembly/features.ts";
import type { Environment } from "../assembly/server.ts";
import type { StandIns } from "../assembly/stand-ins.ts";
import { filesOf, undeclaredIn } from "../backup/index.ts";
import { startServer } from "../program/start-server.ts";
import { controlsOf } from "./controls.ts";
import type { Scope } from "./scratch.ts";
import { TestServer, type Life } from "./test-server.ts";

export interface InProcessOptions {
  /** They come after the server's own. */
  features?: readonly Feature[];
  /** Of the server's own, for a test that fills their ports itself. */
  without?: readonly Feature[];
  env?: Environment;
  /** They make it a demo. */
  standIns?: StandIns;
}

export interface Reported {
  what: string;
  error: unknown;
}

interface InProcessLife extends Life {
  server: RunningServer;
}

export class InProcessServer extends TestServer<InProcessLife> {
  /** The failures that had no caller, of all its lives. */
  readonly reports: Reported[];

  constructor(scope: Scope, { features = [], without = [], env = {}, standIns }: InProcessOptions) {
    const reports: Reported[] = [];
    super(scope, env, async (lifeEnv, now) => {
      const clock = new FixedClock(now);
      const { server, url, stop } = await startServer({
        env: lifeEnv,
        clock,
        features: [...FEATURES.filter((feature) => !without.includes(feature)), ...features],
        report: (what, error) => reports.push({ what, error }),
        log: () => undefined,
        ...(standIns && { standIns }),
      });
      const discard = () => stop().then(() => assertAllDeclared(server.directory, [...FEATURES, ...features]));
      return { server, url, controls: controlsOf(server, clock), stop, discard };
    });
    this.reports = reports;
  }

  /** As features see it. After a restart it is another one. */
  get inside(): RunningServer {
    return this.life.server;
  }
}

/** A file that nobody declared would be missing from cloud copies and from a brand that moves. */
function assertAllDeclared(dataDir: string, features: readonly Feature[]): void {
  const undeclared = undeclaredIn(dataDir, filesOf(features));
  if (undeclared.length > 0) throw new Error(`No feature names these in its \`files\`: ${undeclared.join(", ")}`);
}

/** The usual choice: quick, and the test can reach inside. */
export function startTestServer(scope: Scope, options: InProcessOptions = {}): Promise<InProcessServer> {
  return new InProcessServer(scope, options).restart();
}

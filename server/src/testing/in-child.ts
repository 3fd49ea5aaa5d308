/*
 * Runs a test's server in a process of its own, which a test can kill and start again.
 * `startChild` forks it, waits for the address that it prints and puts a proxy in front of its
 * message channel. A call on that proxy becomes a numbered message, and the answer with the same
 * number settles it.
 */
import { fork } from "node:child_process";
import { join } from "node:path";
import type { Environment } from "../assembly/server.ts";
import type { Controls } from "./controls.ts";
import type { Scope } from "./scratch.ts";
import { TestServer, type Life } from "./test-server.ts";
import { WatchedProcess } from "./watched-process.ts";

export interface InChildOptions {
  /** The addresses of modules, as `import.meta.resolve` gives them. Their features come after the server's own. */
  features?: readonly string[];
  env?: Environment;
}

export interface ControlCall {
  id: number;
  name: keyof Controls;
  args: unknown[];
}

/**
 * Told apart by `failure`: an undefined `result` vanishes in JSON, so its absence would say
 * nothing.
 */
export type ControlAnswer = { id: number; result: unknown } | { id: number; failure: string };

interface ChildLife extends Life {
  process: WatchedProcess;
}

export class ChildServer extends TestServer<ChildLife> {
  /** That of the present life. */
  get process(): WatchedProcess {
    return this.life.process;
  }

  /** With SIGKILL. `restart` starts the next life. */
  async kill(): Promise<void> {
    await this.process.kill();
  }
}

/** For what has to be seen across a kill. */
export function startChildServer(scope: Scope, { features = [], env = {} }: InChildOptions = {}): Promise<ChildServer> {
  // The closure keeps `features`, so each life starts with the same ones.
  return new ChildServer(scope, env, (lifeEnv, now) => startChild(lifeEnv, now, features)).restart();
}

async function startChild(env: Environment, now: string, features: readonly string[]): Promise<ChildLife> {
  // Only these four are passed on from the test's own environment; `env` comes later and wins.
  const { HOME, PATH, TMPDIR, NODE_COMPILE_CACHE } = process.env;
  const child = new WatchedProcess(
    fork(join(import.meta.dirname, "child-main.ts"), [now, ...features], {
      env: { HOME, PATH, TMPDIR, NODE_COMPILE_CACHE, ...env },
      execArgv: ["--disable-sigusr1"],
      silent: true,
    }),
  );
  return {
    url: await child.waitForOutput(/^listening on (\S+)\n/m),
    process: child,
    controls: remoteControls(child),
    // The child handles SIGTERM by stopping its server before it exits.
    stop: () => child.kill("SIGTERM"),
    discard: () => child.kill(),
  };
}

function remoteControls(watched: WatchedProcess): Controls {
  const waiting = new Map<number, (answer: ControlAnswer) => void>();
  let lastId = 0;
  // An answer whose call is already settled and removed finds no entry and is dropped.
  watched.child.on("message", (answer: ControlAnswer) => waiting.get(answer.id)?.(answer));

  const call = async (name: keyof Controls, args: unknown[]): Promise<unknown> => {
    const id = (lastId += 1);
    const answered = new Promise<ControlAnswer>((resolve) => {
      // Entered before the send, so that an answer can't arrive ahead of its resolver.
      waiting.set(id, resolve);
      watched.child.send({ id, name, args } satisfies ControlCall, (error) => {
        if (error) resolve({ id, failure: error.message });
      });
    });
    // Without this, a call that is open when the child dies would wait forever.
    const ended = watched.ended.then(() => ({ id, failure: `The server ended:\n${watched.output()}` }));
    const answer = await Promise.race([answered, ended]);
    waiting.delete(id);
    if ("failure" in answer) throw new Error(`${name}: ${answer.failure}`);
    return answer.result;
  };

  // The target is empty and any name yields a function, so an unknown control fails only once the
  // child answers.
  return new Proxy({} as Controls, {
    get:
      (_target, name: keyof Controls) =>
      (...args: unknown[]) =>
        call(name, args),
  });
}

import { join } from "node:path";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Environment } from "../assembly/server.ts";
import { Client, Person } from "./client.ts";
import type { Controls, EventOptions, PersonOptions } from "./controls.ts";
import { scratchDirectory, type Scope } from "./scratch.ts";

/** Where the clock stands at first: a Monday, within business hours in Shanghai. */
export const START_TIME = "2026-03-02T02:00:00.000Z";

/** One life of a server, from its start to its end. */
export interface Life {
  url: string;
  controls: Controls;
  /** In order. It does nothing to a server that has ended. */
  stop(): Promise<unknown>;
  /** The quickest way to be rid of it. */
  discard(): Promise<unknown>;
}

export type StartLife<Current extends Life> = (env: Environment, now: string) => Promise<Current>;

/** A server with a clock that only the test moves. Its directory, its time and its clients outlast a restart. */
export class TestServer<Current extends Life = Life> {
  readonly dataDir: string;
  /** Without a credential. */
  readonly stranger = new Client(() => this.url);
  private readonly startLife: StartLife<Current>;
  private env: Environment;
  private nowMs = Date.parse(START_TIME);
  private current: Current | undefined;
  private signedInOwner: Person | undefined;

  constructor(scope: Scope, env: Environment, startLife: StartLife<Current>) {
    this.dataDir = join(
      scratchDirectory(scope, () => this.current?.discard()),
      "data",
    );
    this.env = { PLENVARO_PORT: "0", PLENVARO_DATA_DIR: this.dataDir, PLENVARO_LAN_DISCOVERY: "off", ...env };
    this.startLife = startLife;
  }

  get url(): string {
    return this.life.url;
  }

  /** In the startup brand. */
  get owner(): Person {
    if (!this.signedInOwner) throw new Error("The server was never started.");
    return this.signedInOwner;
  }

  now(): string {
    return new Date(this.nowMs).toISOString();
  }

  /** Stops the server if it runs, and starts it with these variables changed. */
  async restart(env: Environment = {}): Promise<this> {
    await this.current?.stop();
    this.env = { ...this.env, ...env };
    this.current = await this.startLife(this.env, this.now());
    this.signedInOwner ??= new Person(() => this.url, await this.current.controls.owner());
    return this;
  }

  async stop(): Promise<void> {
    await this.life.stop();
  }

  /** Stops the server, and starts it again when so much time has passed. */
  async stayDownFor(ms: number): Promise<this> {
    this.nowMs += ms;
    return this.restart();
  }

  /** Moves the clock, and settles when what became due has run and the listeners have heard every event. */
  advance(ms: number): Promise<void> {
    this.nowMs += ms;
    return this.life.controls.advance(ms);
  }

  /** Moves the clock and doesn't wait for what became due: for work that hangs. */
  moveClock(ms: number): Promise<void> {
    this.nowMs += ms;
    return this.life.controls.moveClock(ms);
  }

  /** A member of a brand with an assignment there, signed in. */
  async addPerson(options: PersonOptions = {}): Promise<Person> {
    return new Person(() => this.url, await this.life.controls.addPerson(options));
  }

  /** Another brand of the organisation. Gives the server's owner, signed in there. */
  async addBrand(name = "Second brand"): Promise<Person> {
    return new Person(() => this.url, await this.life.controls.addBrand(name));
  }

  /** The first such event, whether it is in the log already or yet to come. */
  waitForEvent(type: string, options: EventOptions = {}): Promise<EventEnvelope> {
    return this.life.controls.waitForEvent(type, options);
  }

  protected get life(): Current {
    if (!this.current) throw new Error("The server was never started.");
    return this.current;
  }
}

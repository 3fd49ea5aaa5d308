/*
 * Sets up a session store for tests and publishes sessions in it. Call startStore first and pass
 * its sessions to publishNew.
 */
import { format } from "node:util";
import { type Session, SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { Context } from "@quorvane-ai/trellon";

export interface Harness {
  readonly root: Context;
  readonly sessions: SessionStore;
  readonly warnings: string[];
}

/** A tree with a session store. Its warnings are kept. */
export async function startStore(): Promise<Harness> {
  const root = new Context();
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  // All four levels write to one list, so a test that compares warnings exactly also fails on a
  // stray debug line.
  root.logger = { debug: record, info: record, warn: record, error: record };
  await root.plugin(SessionStore);
  return { root, sessions: root.sessions, warnings };
}

/**
 * The default id "s" turns up in the warnings that tests compare.
 */
export async function publishNew(sessions: SessionStore, id = "s"): Promise<Session> {
  const session = sessions.prepare(SessionId(id));
  await sessions.publish(session);
  return session;
}

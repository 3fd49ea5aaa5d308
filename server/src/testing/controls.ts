import { randomUUID } from "node:crypto";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { FixedClock } from "@plenvaro/kernel";
import { MEMBER_ROLE_ID, OWNER_ROLE_ID } from "@plenvaro/roles";
import type { RunningServer } from "../assembly/create-server.ts";
import { cards } from "../cards/feature.ts";
import type { Caller } from "./client.ts";

export interface PersonOptions {
  name?: string;
  /** The startup brand, when nothing is said. */
  workspace_id?: string;
  /** "common.member", when nothing is said. */
  role_id?: string;
  /** Somebody who exists already, and now joins this brand too. */
  person_id?: string;
}

export interface EventOptions {
  workspace_id?: string;
  /** The id of what the event is about, such as a card. */
  subject?: string;
}

export type Controls = ReturnType<typeof controlsOf>;

/** Long enough for any test that moves the clock. */
const SESSION_MS = 10 * 365 * 24 * 3_600_000;

/** What a test does from inside the server. Arguments and results are JSON, so that they can reach a child. */
export function controlsOf(server: RunningServer, clock: FixedClock) {
  const { identity, roles, eventLog, startup } = server;

  const signIn = (person_id: string, workspace_id: string, assignment_id: string): Caller => {
    const { token } = identity.issue("session", person_id, workspace_id, SESSION_MS);
    return { person_id, workspace_id, assignment_id, token };
  };

  const admit = (person_id: string, workspace_id: string, role_id: string): Caller => {
    const role = role_id === OWNER_ROLE_ID ? "owner" : "member";
    if (!identity.activeMembership(workspace_id, person_id))
      identity.addMember({ workspace_id, person_id, role, ranges: [] });
    const { id } = roles.assignments.create({ person_id, workspace_id, role_id, granted_by: startup.person_id });
    return signIn(person_id, workspace_id, id);
  };

  const runDue = async (): Promise<void> => {
    // Approved cards leave on a timer of their own. A stop waits for this pass as it does for one of that timer's.
    const { executor } = server.shared(cards).txn;
    const pass = executor.applyDue().catch((error: unknown) => server.report("applying approved cards", error));
    server.onStop(() => pass);
    await pass;
    await server.catchUp();
  };

  return {
    owner: async () => signIn(startup.person_id, startup.workspace_id, startup.assignment.id),

    async addPerson(options: PersonOptions): Promise<Caller> {
      const { name = "Colleague", workspace_id = startup.workspace_id, role_id = MEMBER_ROLE_ID } = options;
      const email = `${randomUUID()}@example.com`;
      const person_id = options.person_id ?? identity.createPerson({ name, email }).id;
      const org_id = identity.getWorkspace(workspace_id)?.org_id;
      if (org_id && options.person_id === undefined) identity.addOrganizationMember({ org_id, person_id });
      return admit(person_id, workspace_id, role_id);
    },

    async addBrand(name: string): Promise<Caller> {
      const { kind, org_id } = identity.requireWorkspace(startup.workspace_id);
      const { id } = identity.createWorkspace({ name, kind, org_id, owner_id: startup.person_id });
      return admit(startup.person_id, id, OWNER_ROLE_ID);
    },

    async advance(ms: number): Promise<void> {
      clock.advance(ms);
      await runDue();
    },

    async moveClock(ms: number): Promise<void> {
      clock.advance(ms);
      void runDue();
    },

    async waitForEvent(type: string, options: EventOptions): Promise<EventEnvelope> {
      const { workspace_id = startup.workspace_id, subject } = options;
      const fits = (event: EventEnvelope): boolean =>
        event.workspace_id === workspace_id &&
        event.type === type &&
        (subject === undefined || event.subject?.id === subject);
      const logged = eventLog.readSync({ workspace_id, types: [type] }).find(fits);
      if (logged) return logged;
      const { promise, resolve } = Promise.withResolvers<EventEnvelope>();
      const unsubscribe = eventLog.onAppend((event) => fits(event) && resolve(event));
      return promise.finally(unsubscribe);
    },
  };
}

import { systemClock, type Clock, type Store } from "@plenvaro/core";
import { createCredentials, type Credentials, type Lifetimes } from "./credentials.ts";
import { createInvitations, type Invitations } from "./invitations.ts";
import { createOrganizationMembers, type OrganizationMembers } from "./organization-members.ts";
import { createOrganizations, type Organizations } from "./organizations.ts";
import { createPeople, type People } from "./people.ts";
import type { Organization } from "./records.ts";
import { createWorkspaces, type Workspaces } from "./workspaces.ts";

/** Who is who, where they belong, and which credential stands for whom. Everything is stored when it returns. */
export interface IdentityService
  extends People, Workspaces, Credentials, Invitations, Organizations, OrganizationMembers {
  /** Keeps all that `fn` changes here, or nothing. */
  transaction<Result>(fn: () => Result): Result;
}

export interface IdentityOptions extends Lifetimes {
  /** Opened with `IDENTITY_MIGRATIONS`. Whoever opened it closes it. */
  store: Store;
  clock?: Clock;
}

export function createSqliteIdentity({ store, clock = systemClock, ...lifetimes }: IdentityOptions): IdentityService {
  const people = createPeople(store, clock);
  const directory = { ...people, ...createWorkspaces(store, clock, people) };
  const records = store.records("organizations", (_organization: Organization) => ({}));
  const organizations = createOrganizations(store, clock, directory, records);
  return {
    ...directory,
    ...createCredentials(store, clock, directory, lifetimes),
    ...createInvitations(store, clock, directory),
    ...organizations,
    ...createOrganizationMembers(store, clock, { ...directory, ...organizations }, records),
    transaction: (fn) => store.transaction(fn),
  };
}

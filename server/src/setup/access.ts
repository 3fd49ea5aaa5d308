/*
 * Judges who may decide a setting, and finds who gets its card when the run's own person may not.
 * All rules are asked of an AccessHost, which accessHostOf builds over a brand's identity and
 * roles and which reads the assignments anew on each call. passes judges a single rule;
 * mayDecideSetup applies it to the target and then to its fields, and names who could when the
 * answer is no. Where several holders fit, the lowest id wins, so the same assignments give the
 * same receiver.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import { OWNER_ROLE_ID, type Assignment } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";
import { modeOfBrand } from "../organizations/index.ts";
import type { SetupAccess, SetupTarget } from "./setup-target.ts";

type Holder = Pick<Assignment, "id" | "person_id" | "role_id">;

/** What the rights to a setting are judged by. */
export interface AccessHost {
  /** Nothing counts as "company". */
  mode(): string | undefined;
  allAssignments(): readonly Holder[];
  ownerAssignments(): readonly Holder[];
  /** Whether cards reach the person at all. */
  mayDecide(person_id: string): boolean;
  holdsOwnerWrite(person_id: string): boolean;
  roleName(role_id: string): string;
  /** Whether what is held allows one of the rule's stages. */
  meets(holder: Holder, access: SetupAccess): boolean;
}

export interface AccessSubject {
  person_id: string;
  assignment_id?: string;
}

/**
 * denied lists the keys of fields that stay closed to a person who may decide the target as a
 * whole; it is left out, not empty, when there are none.
 */
export type Judgement = { ok: true; via: "open" | "person"; denied?: string[] } | { ok: false; who: string[] };

export interface Receiver {
  target: SetupTarget;
  via: "role" | "small" | "owner";
  holder: Holder;
}

const MOST_NAMES = 4;
const OWNER_NAME = "负责人";

export function passes(host: AccessHost, access: SetupAccess, { person_id, assignment_id }: AccessSubject): boolean {
  // A mode that isn't known counts as "company", so the assignments are still checked. In any
  // other mode everybody passes before the rule is looked at.
  if ((host.mode() ?? "company") !== "company" || access.any === "everyone" || host.holdsOwnerWrite(person_id))
    return true;
  // The named assignment counts beside the person's own, and one that meets the rule is enough.
  const held = host.allAssignments().filter((one) => one.person_id === person_id || one.id === assignment_id);
  return held.some((holder) => host.meets(holder, access));
}

export function mayDecideSetup(
  host: AccessHost,
  { access }: Pick<SetupTarget, "access">,
  person_id: string,
): Judgement {
  if (!access) return { ok: true, via: "open" };
  if (!passes(host, access, { person_id })) return { ok: false, who: whoCan(host, [access]) };
  // A field that passes gives an empty array, which flatMap drops, so only the keys that fail
  // remain.
  const denied = Object.entries(access.fields ?? {}).flatMap(([key, rule]) =>
    passes(host, rule, { person_id }) ? [] : key,
  );
  return { ok: true, via: "person", ...(denied.length > 0 && { denied }) };
}

/** The names of the roles that could. */
export function whoCan(host: AccessHost, accesses: readonly (SetupAccess | undefined)[]): string[] {
  const names = new Set<string>();
  for (const access of accesses) {
    if (!access || access.any === "everyone") continue;
    for (const holder of host.allAssignments()) {
      // A role without a name gives "" and is skipped, as is a holder whom cards don't reach.
      const name = host.meets(holder, access) && host.mayDecide(holder.person_id) ? host.roleName(holder.role_id) : "";
      if (name !== "") names.add(name);
    }
  }
  // The cap falls on the role names alone: six of them give the first four and then the owner,
  // five entries in all.
  return [...[...names].slice(0, MOST_NAMES), OWNER_NAME];
}

/** Who gets the card when the run's own person may not decide it. */
export function pickSetupHolder(
  host: AccessHost,
  target: SetupTarget,
  lookup: (id: string) => SetupTarget | undefined,
): Receiver | undefined {
  const candidates = host
    .allAssignments()
    .filter(({ person_id }) => host.mayDecide(person_id))
    .toSorted(byId);
  // A target without an access rule finds no role holder here, so the search goes on to the
  // alternative and then to the owners.
  const holderFor = ({ access }: SetupTarget) => access && candidates.find((holder) => host.meets(holder, access));
  const holder = holderFor(target);
  if (holder) return { target, via: "role", holder };
  const smaller = target.alternative === undefined ? undefined : lookup(target.alternative);
  const helper = smaller && holderFor(smaller);
  if (smaller && helper) return { target: smaller, via: "small", holder: helper };
  const [owner] = host.ownerAssignments().toSorted(byId);
  // The owner gets the target first asked for, not the smaller one. Without an owner assignment
  // there is no receiver.
  return owner && { target, via: "owner", holder: owner };
}

/** The brand's connections are its owners' to make, in every mode. */
export function connectionMakerFor(
  host: AccessHost,
  { person_id, role_id }: Pick<Holder, "person_id" | "role_id">,
): Pick<Holder, "person_id" | "role_id"> | undefined {
  if (host.holdsOwnerWrite(person_id)) return { person_id, role_id };
  const [owner] = host.ownerAssignments().toSorted(byId);
  return owner && { person_id: owner.person_id, role_id: owner.role_id };
}

export function accessHostOf({ id: workspace_id, server }: Brand): AccessHost {
  const { identity, roles } = server;
  // Revoked assignments are still in the list, so they are filtered out on each read; a revocation
  // takes effect at the next question.
  const live = (): Assignment[] =>
    roles.assignments.listByWorkspace(workspace_id).filter(({ revoked_at }) => revoked_at === undefined);
  // The base role is compared, not the role id as it stands.
  const ownerAssignments = (): Assignment[] => live().filter(({ role_id }) => baseRoleId(role_id) === OWNER_ROLE_ID);
  return {
    mode: () => modeOfBrand(identity, workspace_id),
    allAssignments: live,
    ownerAssignments,
    mayDecide: (person_id) => identity.activeMembership(workspace_id, person_id) !== undefined,
    holdsOwnerWrite: (person_id) => ownerAssignments().some((held) => held.person_id === person_id),
    roleName: (role_id) => roles.roles.get(role_id)?.name.zh ?? "",
    // "everyone" has to be tested first, because it is a string and has no some(). In a list, one
    // permitted entry is enough.
    meets: ({ id }, { any }) =>
      any === "everyone" ||
      any.some(({ domain, op, range, sensitivity }) => roles.can(id, domain, op, { range, sensitivity })),
  };
}

function byId(a: Holder, b: Holder): number {
  return a.id < b.id ? -1 : 1;
}

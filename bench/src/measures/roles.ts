/*
 * Tests whether permission questions and new assignments get slower as a company has more
 * assignments. `growing` builds a company of 20 and one of 2,000, and runs the same operation on
 * both. Each operation does the same number of steps whatever the size, so a difference in time
 * comes from what is already stored.
 */
import { openStore } from "@plenvaro/core";
import { createRoleStore, loadBundledRoles, MEMBER_ROLE_ID, ROLES_MIGRATIONS } from "@plenvaro/roles";
import type { Measure } from "../measure.ts";

const QUESTIONS = 200_000;
const GRANTS = 20;

/** A company in which every assignment has been asked about once. */
function company(size: number) {
  const store = openStore("roles.sqlite", ROLES_MIGRATIONS);
  const roles = createRoleStore({ store, roles: loadBundledRoles() });
  const ask = (id: string) => roles.can(id, "knowledge", "read", { range: "own", sensitivity: "internal" });
  const grant = (index: number) => {
    const holder = { person_id: `per_${index}`, workspace_id: "ws_1" };
    const { id } = roles.assignments.create({ ...holder, role_id: MEMBER_ROLE_ID, granted_by: "per_0" });
    // The question follows directly on the grant, so the time of storing includes the first answer
    // for the new assignment.
    ask(id);
    return id;
  };
  const ids = Array.from({ length: size }, (_, index) => grant(index));
  // Both companies are asked about 20 assignments. In the small one these are all it began with,
  // in the large one the latest.
  const asked = ids.slice(-20);
  return {
    ask() {
      // With 20 ids this makes 10,000 rounds, and so 200,000 questions.
      for (let round = 0; round < QUESTIONS / asked.length; round += 1) asked.forEach(ask);
    },
    grant() {
      // The indexes begin at 0 again, so the grants go to people who already got one during
      // preparation.
      for (let index = 0; index < GRANTS; index += 1) grant(index);
    },
    close: () => store.close(),
  };
}

function growing(operation: "ask" | "grant"): ReturnType<Measure["prepare"]> {
  const small = company(20);
  const large = company(2_000);
  return {
    floor: () => small[operation](),
    work: () => large[operation](),
    end() {
      small.close();
      large.close();
    },
  };
}

export const measures: Measure[] = [
  { name: "can, with 2,000 assignments against 20", limit: 2, prepare: () => growing("ask") },
  { name: "storing an assignment, with 2,000 against 20", limit: 2, prepare: () => growing("grant") },
];

/*
 * Stores people under one current email address each and finds them by it, or by a former address
 * kept as an alias. Addresses are normalized before they are stored or looked up, so case and
 * outer spaces make no difference. Creating a person and changing an address both ask
 * `personByEmail` first, which tries current addresses and then aliases, so an address in use
 * isn't given to someone else. Identities are held as JSON text in the row and parsed when it is
 * read.
 */
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import type { Person } from "./records.ts";
import { newId } from "./secrets.ts";

export interface People {
  /** Gives whoever holds the address already, unchanged. */
  createPerson(input: { email: string; name: string; id?: string }): Person;
  getPerson(id: string): Person | undefined;
  requirePerson(id: string): Person;
  /** Also by a former address that was kept as an alias. */
  personByEmail(email: string): Person | undefined;
  changePersonEmail(id: string, email: string, options?: { keep_old_as_alias?: boolean }): Person;
}

type PersonRow = Omit<Person, "identities"> & { identities: string };

export function createPeople(store: Store, clock: Clock): People {
  const byId = store.prepare<PersonRow>("SELECT * FROM people WHERE id = ?");
  const byEmail = store.prepare<PersonRow>("SELECT * FROM people WHERE email = ?");
  const byAlias = store.prepare<PersonRow>(
    "SELECT people.* FROM person_email_aliases AS alias JOIN people ON id = person_id WHERE alias.email = ?",
  );
  const localIdentity = (email: string): Person["identities"][number] => ({
    provider: "local",
    external_id: email,
    verified_at: clock.now(),
  });

  const people: People = {
    createPerson({ email: given, name, id = newId("per") }) {
      const email = validEmail(given);
      const holder = people.personByEmail(email);
      // The name and id of this call are then dropped, also when the address is only an alias of
      // the holder.
      if (holder) return holder;
      if (byId.get(id)) throw new ApiError("conflict", `人已存在：${id}`);
      const person = { id, email, name, identities: [localIdentity(email)], created_at: clock.now() };
      store
        .prepare("INSERT INTO people (id, email, name, identities, created_at) VALUES (?, ?, ?, ?, ?)")
        .run(id, email, name, JSON.stringify(person.identities), person.created_at);
      return person;
    },

    getPerson: (id) => toPerson(byId.get(id)),

    requirePerson(id) {
      const person = people.getPerson(id);
      if (!person) throw new ApiError("not_found", `人不存在：${id}`);
      return person;
    },

    personByEmail(given) {
      const email = normalizeEmail(given);
      return toPerson(byEmail.get(email) ?? byAlias.get(email));
    },

    changePersonEmail(id, given, { keep_old_as_alias = false } = {}) {
      const person = people.requirePerson(id);
      const email = validEmail(given);
      // Leaves `verified_at` of the local identity alone, which the change below renews.
      if (email === person.email) return person;
      const holder = people.personByEmail(email);
      // The holder may be the same person, taking back an alias of their own.
      if (holder && holder.id !== id) throw new ApiError("conflict", "这个邮箱已经是别人的了");
      // Identities from other providers keep their own id and time.
      const identities = person.identities.map((each) => (each.provider === "local" ? localIdentity(email) : each));
      store.transaction(() => {
        store
          .prepare("UPDATE people SET email = ?, identities = ? WHERE id = ?")
          .run(email, JSON.stringify(identities), id);
        // After a change from A to B with A kept, going back to A finds it among the aliases; that
        // row goes, as A is the current address again.
        store.prepare("DELETE FROM person_email_aliases WHERE email = ?").run(email);
        if (!keep_old_as_alias) return;
        store
          .prepare("INSERT OR REPLACE INTO person_email_aliases (email, person_id) VALUES (?, ?)")
          .run(person.email, id);
      });
      return { ...person, email, identities };
    },
  };
  return people;
}

export function validEmail(given: string): string {
  const email = normalizeEmail(given);
  // Only the "@" is checked: " X@Y " passes and becomes "x@y".
  if (!email.includes("@")) throw new ApiError("invalid_input", "email 不合法");
  return email;
}

function normalizeEmail(email: string): string {
  return email.trim().toLowerCase();
}

function toPerson(row: PersonRow | undefined): Person | undefined {
  // `&&` passes undefined on when the lookup found no row.
  return row && { ...row, identities: JSON.parse(row.identities) as Person["identities"] };
}

/*
 * Issues invite codes for a brand and lists them with whether they still work. A code is usable
 * while it has uses left and hasn't expired; the same test decides when an applicant presents one.
 */
import { randomInt } from "node:crypto";
import { expiryAfter, hasExpired, hashOfToken, type InviteCodeView, type MembershipsPort } from "@plenvaro/api";
import type { Clock } from "@plenvaro/core";
import type { InvitesContext } from "./invites.ts";
import type { InviteCode } from "./membership-store.ts";

/** Without I, O, 0 and 1: a code is read aloud and typed. */
const ALPHABET = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
/**
 * With 32 characters to choose from, 8 places give 32^8, about 1.1 trillion codes.
 */
const CODE_LENGTH = 8;
const LIFETIME_MS = 7 * 24 * 3_600_000;
const DEFAULT_USES = 5;
/** Short enough that tens of thousands of codes share each fingerprint, so that trying them all finds none out. */
const FINGERPRINT_LENGTH = 6;

export function isUsable(clock: Clock, { uses_left, expires_at }: InviteCode): boolean {
  return uses_left > 0 && !hasExpired(clock, expires_at);
}

export function inviteCodeOperations(context: InvitesContext): Pick<MembershipsPort, "create" | "codes"> {
  const { brand, org, store, slots } = context;

  function viewOf(invite: InviteCode): InviteCodeView {
    const { code, created_by, expires_at, uses_left } = invite;
    return { code, created_by, expires_at, uses_left, usable: isUsable(brand.clock, invite) };
  }

  return {
    codes: () => store.codes(brand.id).map(viewOf),

    create(by, uses = DEFAULT_USES) {
      // `randomInt` leaves out its upper bound, so the index runs from 0 to 31 and always hits a
      // character.
      const code = Array.from({ length: CODE_LENGTH }, () => ALPHABET[randomInt(ALPHABET.length)]).join("");
      const issued = { code, workspace_id: brand.id, expires_at: expiryAfter(brand.clock, LIFETIME_MS) };
      const invite = { ...issued, created_by: by.person_id, uses_left: uses };
      store.putCode(invite);
      // The event gets just the fingerprint, whereas the slot below is handed the code itself.
      org.emit(by, "invite.created", { code_fp: hashOfToken(code).slice(0, FINGERPRINT_LENGTH), uses });
      slots.onInviteCreated?.(issued);
      return viewOf(invite);
    },
  };
}

import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { idText, nameText } from "../org/org-requests.ts";

/** One brand's side of joining another installation, and of being joined. */
export interface MembershipsPort {
  create(by: Actor, uses?: number): InviteCodeView;
  /** Newest first. */
  codes(): InviteCodeView[];
  /** What other installations have sent, newest first. */
  requests(): MembershipRequestView[];
  decide(by: Actor, id: string, action: "approve" | "reject"): Promise<MembershipRequestView>;
  /** Listens to the local network for a moment. */
  peers(): Promise<LocalPeer[]>;
  apply(actor: Actor, input: Application): Promise<MembershipRequestView>;
  /** Asks each peer how the actor's requests stand. Newest first. */
  joins(actor: Actor): Promise<MembershipRequestView[]>;
  enter(actor: Actor, id: string): Promise<{ url: string }>;
}

/** What another installation may ask, without a credential. */
export interface PeerDoor {
  receive(request: MembershipRequestBody): Promise<MembershipRequestView & { company_key: string }>;
  /** A wrong ticket is answered like a request that doesn't exist. */
  claim(id: string, input: { ticket: string; login?: boolean | undefined }): Promise<ClaimAnswer>;
  /** Another machine of the same company has approved the ticket's holder first. */
  supersede(id: string, input: { ticket: string; company_key: string }): Promise<{ voided: number }>;
}

export interface InviteCodeView {
  code: string;
  created_by: string;
  expires_at: string;
  uses_left: number;
  usable: boolean;
}

export type RequestStatus = "pending" | "approved" | "rejected" | "superseded";

export interface MembershipRequestView {
  id: string;
  person: { name: string; email: string };
  via: "lan" | "invite";
  status: RequestStatus;
  direction: "outbound" | "inbound";
  created_at: string;
  decided_at?: string;
  superseded_reason?: string;
  person_id?: string;
  /** Of an outbound one: where it went, and what the peer said last. */
  remote?: { base: string; label?: string; status: ClaimAnswer["status"] | "unreachable" };
}

/** A company that announces itself on the local network. */
export interface LocalPeer {
  peer_id: string;
  label: string;
  company_key: string;
  url: string;
}

const email = z.string().trim().toLowerCase().max(254).includes("@");
const code = z.string().trim().toUpperCase().min(1).max(40);
const httpAddress = z.url({ protocol: /^https?$/ }).max(2_000);

/** Name and address are the caller's own, unless they want to go by others over there. */
const applicant = { name: nameText.optional(), email: email.optional() };

export const application = z.union([
  z.object({ ...applicant, url: httpAddress, code }),
  z.object({ ...applicant, peer_id: idText }),
]);

export type Application = z.infer<typeof application>;

export const membershipRequestBody = z.object({
  person: z.object({ name: nameText, email }),
  /** Without a code, `company_key` names a company that has made itself discoverable. */
  code: code.optional(),
  company_key: idText.optional(),
  /** The same in every request of one applicant. */
  peer_id: idText.optional(),
  ticket_hash: z.string().regex(/^[0-9a-f]{64}$/),
});

export type MembershipRequestBody = z.infer<typeof membershipRequestBody>;

export const claimAnswer = z.object({
  status: z.enum(["pending", "approved", "rejected", "superseded", "left"]),
  workspace_label: z.string().max(500).optional(),
  login_token: z.string().max(500).optional(),
  expires_at: z.string().optional(),
});

export type ClaimAnswer = z.infer<typeof claimAnswer>;

import type { WorkspacePolicy } from "@plenvaro/contracts/team";
import type { RangeRef } from "@plenvaro/roles";

export interface Person {
  id: string;
  /** Trimmed and in lower case. */
  email: string;
  name: string;
  identities: { provider: string; external_id: string; verified_at: string }[];
  created_at: string;
}

export interface BrandLabel {
  name: string;
  logo?: string | undefined;
}

/** One brand. */
export interface Workspace {
  id: string;
  schema_version: 1;
  /** Such as "personal" or "shared". */
  kind: string;
  name: string;
  org_id?: string;
  brand: BrandLabel;
  tz: string;
  base_currency: string;
  runtime: { mode: string; endpoint: string };
  owner_id: string;
  policy: WorkspacePolicy;
  registries: string[];
  status: string;
}

/** Active until it has a `left_at`; then it stays as history. */
export interface Membership {
  workspace_id: string;
  person_id: string;
  /** Such as "owner", "manager" or "member". What a person may do is up to their assignments. */
  role: string;
  ranges: RangeRef[];
  joined_at: string;
  left_at?: string;
}

export interface Invitation {
  id: string;
  workspace_id: string;
  email: string;
  name?: string;
  role: string;
  ranges: RangeRef[];
  position_id?: string;
  invited_by: string;
  created_at: string;
  expires_at: string;
  /** Accepted or revoked. */
  used: boolean;
  revoked_at?: string;
  accepted_at?: string;
  accepted_by?: string;
}

/** "runtime" is the token of an agent's run. */
export type TokenKind = "session" | "api_key" | "runtime" | "internal";

/** Whom a credential stands for. It is bound to one workspace. */
export interface Principal {
  person_id: string;
  workspace_id: string;
  kind: TokenKind;
}

export interface TokenInfo extends Principal {
  expires_at?: string;
  revoked: boolean;
}

export type OrganizationRole = "owner" | "admin" | "member";

export interface OrganizationMember {
  person_id: string;
  role: OrganizationRole;
  joined_at: string;
  left_at?: string;
}

/** The company above one or more brands. */
export interface Organization {
  id: string;
  legal_name: string;
  domain?: string;
  /** Empty once it has been cleared. */
  postal_address?: string;
  /** Whether colleagues on the same network may find it. */
  discoverable: boolean;
  owner_id: string;
  members: OrganizationMember[];
  cloud_org_id?: string;
  created_at: string;
  /** "solo" is one person's use. Absent until the server has settled it for a migrated workspace. */
  mode?: string;
  /** Set when a person changed the mode, with those who have seen the notice of it. */
  mode_changed_at?: string;
  mode_changed_by?: string;
  mode_seen_by?: string[];
}

export function brandNameOf({ name, brand }: { name: string; brand?: BrandLabel | undefined }): string {
  return brand?.name.trim() || name;
}

export function isActive({ left_at }: { left_at?: string }): boolean {
  return left_at === undefined;
}

/*
 * Keeps cloud accounts and workspace links in memory. `ensureAccount` gives the ids of an account,
 * `issue` makes a link for a workspace and returns its token this one time, and `verify` turns a
 * token back into the principal it acts for. Only the digest of a token is kept, so a lost token
 * can't be recovered from here. Whether a link is active is worked out from the clock at each
 * call, not stored. Callers get copies, so changing a result leaves the stored record alone.
 */
import { createHash, randomBytes } from "node:crypto";
import { DAY_MS } from "@plenvaro/contracts/durations";

const WORKSPACE_TOKEN_PREFIX = "pwt_";
const WORKSPACE_TOKEN_LIFE_MS = 365 * DAY_MS;

/** What a workspace token may be used for, unless less was asked for. */
export const DEFAULT_CLOUD_SCOPES: readonly string[] = ["workspace", "ai", "data", "services"];

export interface CloudAccountIds {
  account_id: string;
  org_id: string;
}

export interface WorkspaceLink {
  id: string;
  workspace_id: string;
  cloud_org_id: string;
  /** The account that made it. */
  created_by: string;
  scopes: string[];
  token_sha256: string;
  created_at: string;
  expires_at: string;
  revoked_at?: string;
}

/** On whose behalf a request comes. */
export interface CloudPrincipal extends CloudAccountIds {
  workspace_id: string;
  scopes: string[];
  link_id: string;
}

export interface LinkRequest {
  workspace_id: string;
  cloud_org_id: string;
  created_by: string;
  scopes?: readonly string[];
}

/** The cloud's accounts, and the links by which a workspace acts for one. A token is given out once and never stored. */
export class CloudAccountsStandIn {
  private readonly now: () => string;
  private readonly accounts = new Map<string, CloudAccountIds>();
  private readonly links = new Map<string, WorkspaceLink>();
  private sequence = 0;

  constructor(now: () => string) {
    this.now = now;
  }

  hasAccount(email: string): boolean {
    return this.accounts.has(normalEmail(email));
  }

  /** Makes the account when the address is new. Its organisation has the address for a name. */
  ensureAccount(email: string): CloudAccountIds {
    return {
      ...this.accounts.getOrInsertComputed(normalEmail(email), () => {
        // Accounts and links share one counter: after `acc_1` with `org_1`, the next link is
        // `lnk_2`.
        const number = ++this.sequence;
        return { account_id: `acc_${number}`, org_id: `org_${number}` };
      }),
    };
  }

  issue({ workspace_id, cloud_org_id, created_by, scopes = DEFAULT_CLOUD_SCOPES }: LinkRequest) {
    // A workspace can have several active links, but all to one organisation. Another one is
    // accepted only when the earlier links are revoked or have expired.
    const linked = this.activeLinkOfWorkspace(workspace_id);
    if (linked && linked.cloud_org_id !== cloud_org_id) throw new Error(`workspace_already_linked:${workspace_id}`);
    // 24 random bytes give 32 characters, so a token is 36 long with its prefix.
    const token = WORKSPACE_TOKEN_PREFIX + randomBytes(24).toString("base64url");
    const created_at = this.now();
    const link: WorkspaceLink = {
      id: `lnk_${++this.sequence}`,
      workspace_id,
      cloud_org_id,
      created_by,
      scopes: [...scopes],
      token_sha256: digestOf(token),
      created_at,
      expires_at: new Date(Date.parse(created_at) + WORKSPACE_TOKEN_LIFE_MS).toISOString(),
    };
    this.links.set(link.id, link);
    return { link: structuredClone(link), token };
  }

  /** Nothing for a token that was revoked, has expired or was never issued. */
  verify(token: string | undefined): CloudPrincipal | undefined {
    if (!token?.startsWith(WORKSPACE_TOKEN_PREFIX)) return undefined;
    const digest = digestOf(token);
    // The token is found by its digest, so the digest must be made here just as in `issue`.
    const link = this.links.values().find((each) => each.token_sha256 === digest && this.isActive(each));
    if (!link) return undefined;
    const { id: link_id, created_by: account_id, cloud_org_id: org_id, workspace_id, scopes } = link;
    return { account_id, org_id, workspace_id, scopes: [...scopes], link_id };
  }

  revoke(link_id: string): void {
    const link = this.links.get(link_id);
    // A second revocation keeps the first time, and an unknown id is passed over.
    if (link) link.revoked_at ??= this.now();
  }

  activeLinkOfWorkspace(workspace_id: string): WorkspaceLink | undefined {
    return structuredClone(
      this.links.values().find((link) => link.workspace_id === workspace_id && this.isActive(link)),
    );
  }

  link(id: string): WorkspaceLink | undefined {
    return structuredClone(this.links.get(id));
  }

  linkView(link: WorkspaceLink) {
    // The account that made the link and the digest of its token are held back from the view.
    const { created_by: _, token_sha256: __, ...shown } = link;
    return { ...shown, scopes: [...link.scopes], active: this.isActive(link) };
  }

  linkHashes(): string[] {
    return [...this.links.values()].map(({ token_sha256 }) => token_sha256);
  }

  private isActive({ revoked_at, expires_at }: WorkspaceLink): boolean {
    // The end is exclusive: at the very moment of `expires_at` the link is no longer active.
    return revoked_at === undefined && Date.parse(expires_at) > Date.parse(this.now());
  }
}

export function normalEmail(email: string): string {
  return email.trim().toLowerCase();
}

export function digestOf(secret: string): string {
  return createHash("sha256").update(secret).digest("hex");
}

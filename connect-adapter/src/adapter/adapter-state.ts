import { createHash } from "node:crypto";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const Ownership = z.enum(["workspace", "personal"]);

const ConnectionRecord = z.object({
  connection_id: z.string(),
  workspace_id: z.string().optional(),
  alias: z.string().optional(),
  ownership: Ownership.optional(),
  owner_person_id: z.string().optional(),
  status_override: z.string().optional(),
});

const TokenRecord = z.object({
  assignment_id: z.string(),
  kind: z.enum(["role-read", "role-apply"]),
  /** The runtime's id of it. */
  runtime_token_id: z.string(),
  token_sha256: z.string(),
  expires_at: z.string(),
  revoked: z.boolean(),
});

const PendingConnect = z.object({
  request_id: z.string(),
  service: z.string(),
  alias: z.string(),
  /** The name that the connection gets in the runtime. */
  connection_name: z.string(),
  workspace_id: z.string(),
  ownership: Ownership,
  owner_person_id: z.string().optional(),
  mode: z.string().optional(),
  /** The service's connections before the request. */
  existing_ids: z.array(z.string()),
  expires_at: z.string(),
});

const State = z.object({
  connections: z.array(ConnectionRecord),
  tokens: z.array(TokenRecord),
  pending: z.array(PendingConnect),
});

export type ConnectionRecord = z.infer<typeof ConnectionRecord>;
export type TokenRecord = z.infer<typeof TokenRecord>;
export type PendingConnect = z.infer<typeof PendingConnect>;
export type AdapterStateData = z.infer<typeof State>;

export const ADAPTER_STATE_FORM: JsonFileForm<AdapterStateData> = {
  initial: { connections: [], tokens: [], pending: [] },
  parse: (json) => State.parse(json),
};

/** What one brand's adapter keeps of its connections, its connect requests and the tokens that it minted. */
export class AdapterState {
  private readonly file: JsonFile<AdapterStateData>;

  constructor(file: JsonFile<AdapterStateData>) {
    this.file = file;
  }

  connectionMeta(id: string): ConnectionRecord | undefined {
    return this.file.read().connections.find(({ connection_id }) => connection_id === id);
  }

  putConnection(record: ConnectionRecord): void {
    this.change({ connections: [...this.otherConnections(record.connection_id), record] });
  }

  dropConnection(id: string): void {
    if (this.connectionMeta(id)) this.change({ connections: this.otherConnections(id) });
  }

  /** Expired ones too: the connection may have been made in time, and be seen only later. */
  pending(): readonly PendingConnect[] {
    return this.file.read().pending;
  }

  /** In place of an earlier one for the same name. Long expired ones leave by this. */
  putPending(pending: PendingConnect, now: string): void {
    const oldest = new Date(Date.parse(now) - DAY_MS).toISOString();
    const others = this.pending().filter(
      ({ service, connection_name, expires_at }) =>
        oldest < expires_at && (service !== pending.service || connection_name !== pending.connection_name),
    );
    this.change({ pending: [...others, pending] });
  }

  dropPending(request_id: string): void {
    this.change({ pending: this.file.read().pending.filter((pending) => pending.request_id !== request_id) });
  }

  /** Of the assignment, without the revoked ones. */
  tokensOf(assignment_id: string): TokenRecord[] {
    return this.file.read().tokens.filter((token) => token.assignment_id === assignment_id && !token.revoked);
  }

  /** Whose tokens may still work. */
  assignmentsWithTokens(now: string): string[] {
    const live = this.file.read().tokens.filter(({ revoked, expires_at }) => !revoked && now < expires_at);
    return [...new Set(live.map(({ assignment_id }) => assignment_id))];
  }

  findToken(token: string): TokenRecord | undefined {
    const digest = sha256(token);
    return this.file.read().tokens.find(({ token_sha256 }) => token_sha256 === digest);
  }

  /** Expired ones leave by this. */
  addToken(token: string, record: Omit<TokenRecord, "token_sha256" | "revoked">, now: string): void {
    const live = this.file.read().tokens.filter(({ expires_at }) => now < expires_at);
    this.change({ tokens: [...live, { ...record, token_sha256: sha256(token), revoked: false }] });
  }

  markRevoked(assignment_id: string): void {
    const { tokens } = this.file.read();
    this.change({
      tokens: tokens.map((token) => (token.assignment_id === assignment_id ? { ...token, revoked: true } : token)),
    });
  }

  private otherConnections(id: string): ConnectionRecord[] {
    return this.file.read().connections.filter(({ connection_id }) => connection_id !== id);
  }

  private change(members: Partial<AdapterStateData>): void {
    this.file.write({ ...this.file.read(), ...members });
  }
}

/** Enough of a token to tell it from others in events. */
export function fingerprintOf({ token_sha256 }: Pick<TokenRecord, "token_sha256">): string {
  return token_sha256.slice(0, 12);
}

/** The same for a connection's id. */
export function fingerprint(id: string): string {
  return sha256(id).slice(0, 12);
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

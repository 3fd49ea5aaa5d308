import { randomBytes } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { CloudAccountView, CloudLoginView, SignInConfig } from "@plenvaro/api/routes/cloud/account";
import {
  CLOUD_OTP_LENGTH,
  CLOUD_OTP_TTL_SECONDS,
  CLOUD_PASSWORD_MIN,
  LEGAL_TERMS_VERSION,
} from "@plenvaro/contracts/cloud";
import type { Clock } from "@plenvaro/core";
import { z } from "zod";
import { CLOUD_TOKEN_SECRET_ID, type CloudCall } from "../../assembly/cloud-link.ts";
import type { BrandSecrets } from "../../secrets/brand-secrets.ts";
import { type CloudAnswer, NO_CLOUD_ANSWER } from "../cloud-answer.ts";
import { passThroughError } from "./pass-through-error.ts";
import { LINK_IS_OVER, LINK_PENDING_TTL_MS } from "./pending-links.ts";
import { accountView, type StoredLink, storedLink } from "./stored-link.ts";

export const CALLBACK_PATH = "/v1/cloud/account/callback";

const ALREADY_LINKED = "这个工作区已经关联过了，先解除再关联别的账号";

const Login = z.object({
  session_token: z.string().min(1),
  account: z.object({ email: z.string() }),
  organization: z.object({ id: z.string(), name: z.string() }),
  registered: z.boolean().optional(),
  bonus: z.object({ granted: z.boolean(), credits: z.number().optional() }).optional(),
});
type Login = z.infer<typeof Login>;

const Issued = z.object({
  token: z.string().min(1),
  link: z.object({ expires_at: z.string(), scopes: z.array(z.string()) }),
});
const Config = z.object({
  password_min: z.number(),
  otp_length: z.number(),
  otp_ttl_seconds: z.number(),
  terms_version: z.string(),
});
const Sent = z.object({ expires_at: z.string() });

export interface CloudAccountOptions {
  workspace_id: string;
  clock: Clock;
  secrets: BrandSecrets;
  secretsOf: (workspace_id: string) => BrandSecrets;
  /** Where the mailed link leads. */
  localBaseUrl: () => string;
  /** A call with that bearer token, or without any. */
  ask: (path: string, call: CloudCall, token?: string) => Promise<CloudAnswer>;
  /** The cloud gave this server its link, and nobody changes it from here. */
  isHosted: boolean;
  /** After a link was stored, replaced or removed. */
  onChange: (change: { isNew: boolean }) => unknown;
}

interface PendingLink {
  state: string;
  email: string;
  started_at: string;
}

/** Links a brand to an account of the cloud, which then pays for what the brand uses there. */
export class CloudAccount {
  private readonly options: CloudAccountOptions;
  private pending: PendingLink | undefined;

  constructor(options: CloudAccountOptions) {
    this.options = options;
  }

  view(): CloudAccountView {
    return this.options.isHosted ? { linked: true } : accountView(storedLink(this.options.secrets));
  }

  async authConfig(): Promise<SignInConfig> {
    const answer = await this.options.ask("/v1/cloud/auth/config", {});
    const config = answer.ok ? Config.safeParse(answer.data).data : undefined;
    return (
      config ?? {
        password_min: CLOUD_PASSWORD_MIN,
        otp_length: CLOUD_OTP_LENGTH,
        otp_ttl_seconds: CLOUD_OTP_TTL_SECONDS,
        terms_version: LEGAL_TERMS_VERSION,
      }
    );
  }

  /** Has a link mailed that ends at this server. */
  async begin(email: string): Promise<{ expires_at: string; delivered: "email"; state: string }> {
    this.assertFree();
    const state = randomBytes(16).toString("hex");
    const json = { email, callback_url: this.options.localBaseUrl() + CALLBACK_PATH, state };
    const { expires_at } = await this.answerOf("/v1/cloud/auth/magic-link", { json }, Sent);
    this.pending = { state, email, started_at: this.options.clock.now() };
    return { expires_at, delivered: "email", state };
  }

  /** For whoever opens the mailed link. The state works once, and only for the address that was asked for. */
  async complete(token: string, state: string): Promise<CloudAccountView> {
    const { pending } = this;
    if (pending?.state !== state || this.ageOf(pending) > LINK_PENDING_TTL_MS) {
      throw new ApiError("not_found", LINK_IS_OVER);
    }
    this.pending = undefined;
    this.assertFree();
    const answer = await this.options.ask("/v1/cloud/auth/verify", { json: { token } });
    // The link in the mail still works when the cloud was only out of reach, or busy.
    if (answer.status === 0 || answer.status === 429 || answer.status >= 500) this.pending ??= pending;
    const login = this.read(answer, Login);
    if (normal(login.account.email) !== normal(pending.email)) {
      await this.endLogin(login);
      throw new ApiError("conflict", "登录的不是刚才填的那个邮箱，没有关联。回工作台重新发一次");
    }
    await this.bind(login, state.slice(0, 8), undefined);
    return this.view();
  }

  async sendCode(email: string): Promise<{ expires_at: string }> {
    return this.answerOf("/v1/cloud/auth/otp", { json: { email } }, Sent);
  }

  /** With a code or a password. `refresh` renews the link that there is, for the same account. */
  async logIn(path: string, json: object, { refresh }: { refresh: boolean }): Promise<CloudLoginView> {
    if (!refresh) this.assertFree();
    else this.assertVault();
    const before = storedLink(this.options.secrets);
    const login = await this.answerOf(path, { json }, Login);
    if (before && normal(before.email) !== normal(login.account.email)) {
      await this.endLogin(login);
      const message = "这是另一个 Plenvaro账号。要换账号，先在设置里解除关联再登录。";
      throw new ApiError("conflict", message, { details: { reason: "other_account" } });
    }
    await this.bind(login, randomBytes(4).toString("hex"), before);
    const { registered, bonus } = login;
    return {
      ...this.view(),
      ...(registered !== undefined && { registered }),
      ...(bonus?.granted === true && bonus.credits !== undefined && { bonus_credits: bonus.credits }),
    };
  }

  /** Proves whose an address is, and links nothing. */
  async verifyCode(email: string, code: string): Promise<string> {
    const login = await this.answerOf("/v1/cloud/auth/otp/verify", { json: { email, code } }, Login);
    await this.endLogin(login);
    return normal(login.account.email);
  }

  /** Gives another brand of the account a link of its own, unless it has one. */
  async ensureBrandToken(workspace_id: string): Promise<boolean> {
    const { ask, clock, secrets, secretsOf } = this.options;
    try {
      const own = storedLink(secrets);
      if (!own || hasLink(secretsOf(workspace_id))) return false;
      const json = { workspace_id, label: workspace_id };
      const answer = await ask("/v1/cloud/links/sibling", { json }, own.token);
      const { token, link } = Issued.parse(answer.data);
      const target = secretsOf(workspace_id);
      // The brand may have been linked while the cloud was asked.
      if (hasLink(target)) {
        await ask("/v1/cloud/links/current", { method: "DELETE" }, token);
        return false;
      }
      const { email, org_id, org_name } = own;
      const scopes = link.scopes.join(",");
      const fields = { token, email, org_id, org_name, expires_at: link.expires_at, scopes, linked_at: clock.now() };
      target.put(CLOUD_TOKEN_SECRET_ID, fields);
      return true;
    } catch {
      // Without a link the brand shows that it has none, and its owner can log in there.
      return false;
    }
  }

  /** Here it is gone in any case. `revoked` says whether the cloud has confirmed it. */
  async unlink(): Promise<{ revoked: boolean }> {
    const { secrets, ask, onChange } = this.options;
    this.assertVault();
    const link = storedLink(secrets);
    secrets.remove(CLOUD_TOKEN_SECRET_ID);
    this.pending = undefined;
    if (!link) return { revoked: false };
    const { ok, status } = await ask("/v1/cloud/links/current", { method: "DELETE" }, link.token);
    await onChange({ isNew: false });
    return { revoked: ok || status === 401 };
  }

  /** Trades the login for a token of this brand, and stores that in place of `before`. */
  private async bind(login: Login, label: string, before: StoredLink | undefined): Promise<void> {
    const { workspace_id, ask, clock, secrets, onChange } = this.options;
    const json = { workspace_id, label };
    const answer = await ask("/v1/cloud/links", { json }, login.session_token);
    // The login was only for this.
    await this.endLogin(login);
    const { token, link } = this.read(answer, Issued);
    if (storedLink(secrets)?.token !== before?.token) {
      await ask("/v1/cloud/links/current", { method: "DELETE" }, token);
      throw new ApiError("conflict", ALREADY_LINKED);
    }
    secrets.put(CLOUD_TOKEN_SECRET_ID, {
      token,
      email: login.account.email,
      org_id: login.organization.id,
      org_name: login.organization.name,
      expires_at: link.expires_at,
      scopes: link.scopes.join(","),
      linked_at: clock.now(),
    });
    if (before) await ask("/v1/cloud/links/current", { method: "DELETE" }, before.token);
    await onChange({ isNew: before === undefined });
  }

  private assertVault(): void {
    if (this.options.isHosted) throw new ApiError("conflict", "这是托管在云上的服务器，它的账号不在这里改");
    if (this.options.secrets.available) return;
    const message = "这台机器没有秘密库密钥（PLENVARO_SECRETS_KEY），令牌无处安全存放";
    throw new ApiError("not_implemented", message);
  }

  private assertFree(): void {
    this.assertVault();
    if (storedLink(this.options.secrets)) throw new ApiError("conflict", ALREADY_LINKED);
  }

  private async endLogin({ session_token }: Login): Promise<void> {
    // A login that can't be ended now runs out by itself.
    await this.options.ask("/v1/cloud/auth/logout", { method: "POST" }, session_token);
  }

  private async answerOf<Value>(path: string, call: CloudCall, schema: z.ZodType<Value>): Promise<Value> {
    return this.read(await this.options.ask(path, call), schema);
  }

  private read<Value>(answer: CloudAnswer, schema: z.ZodType<Value>): Value {
    if (answer === NO_CLOUD_ANSWER) {
      throw new ApiError("conflict", answer.message ?? "", { details: { reason: answer.code } });
    }
    if (answer.status === 0) throw new ApiError("provider_unavailable", "连不上 Plenvaro 云，稍后再试一次。");
    if (!answer.ok) throw passThroughError(answer.status, answer);
    const { data } = schema.safeParse(answer.data);
    if (data === undefined) throw new ApiError("provider_error", "Plenvaro 云的回答读不懂，更新到最新版再试。");
    return data;
  }

  private ageOf({ started_at }: PendingLink): number {
    return Date.parse(this.options.clock.now()) - Date.parse(started_at);
  }
}

function hasLink(secrets: BrandSecrets): boolean {
  return secrets.record(CLOUD_TOKEN_SECRET_ID) !== undefined;
}

function normal(email: string): string {
  return email.trim().toLowerCase();
}

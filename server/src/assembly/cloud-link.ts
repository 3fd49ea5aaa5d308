import { ApiError } from "@plenvaro/api";
import { cloudBaseUrl } from "@plenvaro/contracts/cloud/addresses";
import { parseHostedEnv } from "@plenvaro/contracts/cloud/hosted-env";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { ZodType } from "zod";
import { brandSecrets } from "../secrets/brand-secrets.ts";
import type { Brand } from "./brand.ts";
import type { Server } from "./server.ts";

/** The record among a brand's secrets that linking a cloud account stores. Its field `token` is the credential. */
export const CLOUD_TOKEN_SECRET_ID = "cloud:link";

export const NOT_LINKED = "这个品牌还没有关联 Plenvaro 账号。先在设置里关联，再用云上的功能。";

/** How one brand reaches the Plenvaro cloud. */
export interface CloudLink {
  /** Without trailing slashes. */
  base: string;
  token: string;
  /** In place of the platform's. */
  fetch?: typeof fetch;
}

/** Nothing without a setting: no cloud is asked unless whoever runs the server has named one. */
export function cloudBaseOf({ env }: Pick<Server, "env">): string | undefined {
  const hosted = parseHostedEnv(env);
  if (hosted?.ok) return hosted.config.cloud_base_url;
  return env.PLENVARO_CLOUD_BASE_URL?.trim() ? cloudBaseUrl(env) : undefined;
}

/** Nothing while the brand isn't linked. Ask anew for each call: a link comes and goes while the server runs. */
export function cloudLinkOf(brand: Pick<Brand, "id" | "secrets" | "server">): CloudLink | undefined {
  const { env, report } = brand.server;
  const hosted = parseHostedEnv(env);
  if (hosted?.ok && hosted.config.workspace_id === brand.id) {
    return { base: hosted.config.cloud_base_url, token: hosted.config.cloud_token };
  }
  const base = cloudBaseOf(brand.server);
  if (base === undefined || !brand.secrets.available) return undefined;
  try {
    const token = brand.secrets.get(CLOUD_TOKEN_SECRET_ID)?.token;
    return token ? { base, token, ...cloudFetchOf(brand.server) } : undefined;
  } catch (error) {
    report(`reading the cloud link of ${brand.id}`, error);
    return undefined;
  }
}

/** For a link to the cloud that is made by hand. */
export function cloudFetchOf({ standIns }: Pick<Server, "standIns">): Pick<CloudLink, "fetch"> {
  return standIns.cloudFetch ? { fetch: standIns.cloudFetch } : {};
}

/** The same, without opening the brand. */
export function cloudLinkIn(server: Server, id: string): CloudLink | undefined {
  return cloudLinkOf({ id, server, secrets: brandSecrets(server.secrets, id) });
}

export function requireCloudLink(brand: Brand): CloudLink {
  const link = cloudLinkOf(brand);
  if (!link) throw new ApiError("conflict", NOT_LINKED, { details: { reason: "not_linked" } });
  return link;
}

export interface CloudCall {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  json?: unknown;
  /** In place of `json`. Its `type` is the content type. */
  body?: Blob;
  headers?: Readonly<Record<string, string>>;
  /** Covers the reading of the answer too. */
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

export const CLOUD_TIMEOUT_MS = 15_000;

/** By these the account's usage tells who in the brand, and at which position, spent its credits. */
export function cloudCallerHeaders({
  person_id,
  assignment_id,
}: {
  person_id?: string | undefined;
  assignment_id?: string | undefined;
}): Record<string, string> {
  return {
    ...(person_id !== undefined && { "x-plenvaro-member": person_id }),
    ...(assignment_id !== undefined && { "x-plenvaro-position": assignment_id }),
  };
}

/**
 * Gives the answer whatever its status; throws without one. A redirect is refused, since it could carry off the token.
 * Signing in is all that needs none.
 */
export function callCloud(
  { base, token, fetch: cloudFetch = fetch }: Pick<CloudLink, "base"> & Partial<CloudLink>,
  path: string,
  call: CloudCall = {},
): Promise<Response> {
  const body =
    call.json === undefined ? call.body : new Blob([JSON.stringify(call.json)], { type: "application/json" });
  const deadline = AbortSignal.timeout(call.timeoutMs ?? CLOUD_TIMEOUT_MS);
  return cloudFetch(base + path, {
    method: call.method ?? (body ? "POST" : "GET"),
    headers: { ...call.headers, ...(token !== undefined && { authorization: `Bearer ${token}` }) },
    body: body ?? null,
    redirect: "error",
    signal: call.signal ? AbortSignal.any([call.signal, deadline]) : deadline,
  });
}

/** Gives only a success. Anything else is an error for a person, which begins with the sentence `failure`. */
export async function askCloud(link: CloudLink, path: string, call: CloudCall, failure: string): Promise<Response> {
  const response = await callCloud(link, path, call).catch((cause: unknown) => {
    throw new ApiError("provider_unavailable", `${failure}云端没有回答。`, { cause });
  });
  if (response.ok) return response;
  // A proxy on the way answers with a page of its own.
  const answer: unknown = await response.json().catch(() => undefined);
  const said = isRecord(answer) && typeof answer.message === "string" ? answer.message : "";
  const message = `${failure}${said.replaceAll(link.token, "…").slice(0, 300)}（HTTP ${response.status}）`;
  throw new ApiError(response.status === 409 ? "conflict" : "provider_error", message);
}

export async function cloudAnswerOf<Answer>(
  response: Response,
  schema: ZodType<Answer>,
  failure: string,
): Promise<Answer> {
  try {
    return schema.parse(await response.json());
  } catch (cause) {
    throw new ApiError("provider_error", `${failure}云端的回答读不懂。`, { cause });
  }
}

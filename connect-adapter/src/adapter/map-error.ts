/*
 * Translates failures of many shapes into one `ConnectAdapterError` with a code, a text for people
 * and details for diagnosis. `failureOf` reads an HTTP answer into a `RuntimeFailure`, and
 * `mapRuntimeError` turns that into the error. `toAdapterError` takes whatever was thrown and
 * sends connector errors down the same path, so both routes share the tables here.
 */
import { defaultLogRedactor } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import { TimeoutReason } from "@quorvane-ai/kiv-util-timeout";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { ConnectorError } from "../client/connector-error.ts";
import { ConnectAdapterError, type ConnectErrorCode } from "../port/connect-error.ts";

/** A failure as the runtime tells of it. */
export interface RuntimeFailure {
  /** 0 when no HTTP answer came. */
  status: number;
  errorCode?: string | undefined;
  message?: string | undefined;
  details?: unknown;
}

/**
 * Statuses that aren't listed go through the fallback in `fromStatus`. That is why 504 has to be
 * listed: it would otherwise become `provider_error`.
 */
const BY_STATUS: ReadonlyMap<number, ConnectErrorCode> = new Map([
  [401, "unauthenticated"],
  [403, "forbidden"],
  [404, "not_found"],
  [405, "not_implemented"],
  [409, "idempotency_conflict"],
  [429, "rate_limited"],
  [402, "provider_error"],
  [413, "invalid_input"],
  [408, "timeout"],
  [504, "timeout"],
  [400, "invalid_input"],
  [422, "invalid_input"],
  [0, "provider_unavailable"],
]);

/** By the runtime's own code, where its HTTP status would say too little. A text is shown to people in place of its own. */
const BY_RUNTIME_CODE: ReadonlyMap<string, { code?: ConnectErrorCode; text?: string }> = new Map([
  ["reauth_required", { text: "这条连接的授权失效了，请到「连接」页重新授权" }],
  ["scope_missing", { text: "授权里缺这一步要的权限，请到「连接」页重新授权并勾上它" }],
  ["access_denied", { text: "授权页上没有同意，所以没连上" }],
  ["invalid_oauth_state", { text: "这次授权对不上，请重新连一次" }],
  ["request_expired", { code: "invalid_input", text: "这次连接等太久了，请重新连一次" }],
  ["oauth_token_exchange_failed", { text: "对方没有把授权换给我们，请重新连一次" }],
  ["oauth_client_config_required", { text: "先填这个服务的客户端 ID 和密钥，才能授权" }],
  ["connection_name_taken", { code: "connection_not_allowed", text: "这个连接名已经有了，换一个名字再连" }],
  ["provider_rejected", { code: "provider_error" }],
  ["provider_unreachable", { code: "provider_unavailable" }],
  ["egress_blocked", { code: "provider_unavailable" }],
  ["outcome_unknown", { text: "对方没有回音，不知道这一步做成了没有" }],
  ["runtime_not_reached", { text: "连接器没有在运行，请到「连接」页看看" }],
  ["runtime_no_answer", { text: "连接器没有回音，请到「连接」页看看" }],
]);

/**
 * 503 isn't in the table and gives `provider_error`; 418 isn't either and gives `internal`.
 */
export function fromStatus(status: number): ConnectErrorCode {
  return BY_STATUS.get(status) ?? (status >= 500 ? "provider_error" : "internal");
}

/**
 * Two shapes are understood: `{ error: { code, message } }` and the flat `{ errorCode, message,
 * data }`. Only the flat one brings details. A body that is no record leaves just the status.
 */
export function failureOf(status: number, body: unknown): RuntimeFailure {
  if (!isRecord(body)) return { status };
  if (isRecord(body.error)) return { status, errorCode: text(body.error.code), message: text(body.error.message) };
  return { status, errorCode: text(body.errorCode), message: text(body.message), details: body.data };
}

/**
 * The runtime's code goes before the status: `provider_unreachable` with 502 gives
 * `provider_unavailable`, where the status alone would give `provider_error`. An entry with only a
 * text, such as `reauth_required`, still takes its code from the status.
 */
export function mapRuntimeError(failure: RuntimeFailure): ConnectAdapterError {
  const { status, errorCode, details } = failure;
  const known = BY_RUNTIME_CODE.get(errorCode ?? "");
  // Redacted once, before it is used as the message or, when a fixed text replaces it, as
  // `runtime_message`.
  const said = failure.message === undefined ? undefined : defaultLogRedactor(failure.message);
  return new ConnectAdapterError(
    known?.code ?? fromStatus(status),
    known?.text ?? said ?? `RevevConnector 失败：${errorCode ?? status}`,
    {
      http_status: status,
      ...(errorCode !== undefined && { runtime_error_code: errorCode }),
      ...(details !== undefined && details !== null && { runtime_details: details }),
      ...(known?.text !== undefined && said !== undefined && { runtime_message: said }),
    },
  );
}

/**
 * An adapter error comes back as the same object, so calling this twice on one failure loses
 * nothing.
 */
export function toAdapterError(thrown: unknown): ConnectAdapterError {
  if (thrown instanceof ConnectAdapterError) return thrown;
  if (thrown instanceof ConnectorError) {
    const { status, code: errorCode, message, data: details } = thrown;
    return mapRuntimeError({ status, errorCode, message, details });
  }
  // Both a `TimeoutReason` and an `AbortError` end up as `timeout`, so a caller's own abort can
  // look the same as a time limit.
  const isCutOff = thrown instanceof TimeoutReason || (thrown instanceof Error && thrown.name === "AbortError");
  if (isCutOff) return new ConnectAdapterError("timeout", `RevevConnector 请求超时：${thrown.message}`);
  return new ConnectAdapterError("internal", messageOf(thrown));
}

function text(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

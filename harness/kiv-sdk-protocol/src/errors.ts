import { HarnessError } from "@quorvane-ai/kiv-error";

/** The peer answered a request with an error. */
export class JsonRpcResponseError extends Error {
  override readonly name = "JsonRpcResponseError";
  /** The peer's code, when it sent a number. */
  readonly code: number | undefined;
  readonly data: unknown;

  constructor(error: { code?: unknown; message?: unknown; data?: unknown }) {
    super(typeof error.message === "string" ? error.message : "JSON-RPC error");
    this.code = typeof error.code === "number" ? error.code : undefined;
    this.data = error.data;
  }
}

/** A request got no answer. Whether the peer carried it out is unknown. */
export class JsonRpcTransportError extends HarnessError {
  declare readonly code: "CONNECTION_CLOSED" | "REQUEST_TIMEOUT";
}

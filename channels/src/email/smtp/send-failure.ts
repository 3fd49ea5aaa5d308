import { ChannelError, NotSentError } from "../../delivery/channel-error.ts";
import type { SendFailure } from "../../delivery/outbox/outbox-row.ts";

/** From "data" on, the server may have the message. */
export type SmtpStep = "prepare" | "connect" | "login" | "envelope" | "data";

export class SmtpError extends ChannelError {
  readonly step: SmtpStep;
  /** The server's reply code; absent when it gave no answer. */
  readonly responseCode: number | undefined;

  constructor(message: string, step: SmtpStep, responseCode?: number) {
    const refusedLogin =
      responseCode === 530 || (step === "login" && responseCode !== undefined && responseCode >= 500);
    const code = refusedLogin ? "unauthenticated" : responseCode ? "provider_error" : "provider_unavailable";
    super(code, message, { step, ...(responseCode && { response_code: responseCode }) });
    this.step = step;
    this.responseCode = responseCode;
  }
}

/** Whether a failed send may be tried again. What is not known to have stayed in the house counts as unknown. */
export function classifySendFailure(error: unknown): SendFailure {
  if (error instanceof NotSentError) return error.failure;
  if (!(error instanceof ChannelError)) return { status: "sent_unknown", token: "connection_lost" };
  if (error.code === "unauthenticated") return { status: "failed_terminal", token: "smtp_auth_failed" };
  if (error.code === "invalid_input") return { status: "failed_terminal", token: "invalid_message" };
  if (!(error instanceof SmtpError)) return { status: "sent_unknown", token: "connection_lost" };

  const { step, responseCode = 0 } = error;
  if (responseCode >= 500) return { status: "failed_terminal", token: `smtp_${responseCode}` };
  if (responseCode >= 400) return { status: "failed_retryable", token: `smtp_${responseCode}` };
  if (step === "data") return { status: "sent_unknown", token: "connection_lost" };
  return { status: "failed_retryable", token: "connect_failed" };
}

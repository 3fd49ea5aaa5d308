import { Readable } from "node:stream";
import type SMTPConnection from "nodemailer/lib/smtp-connection";
import { failureText } from "../failure-text.ts";
import type { PasswordSettings } from "../password.ts";
import { SmtpError, type SmtpStep } from "./send-failure.ts";

const CONNECT_TIMEOUT_MS = 20_000;
const SILENCE_TIMEOUT_MS = 60_000;

export interface SmtpConfig extends PasswordSettings {
  host: string;
  port: number;
  /** TLS from the first byte. Otherwise STARTTLS where the server offers it. */
  secure: boolean;
  /** The host name that the client announces. */
  name?: string;
  user?: string;
  reject_unauthorized?: boolean;
  /** How long the server may stay silent. */
  timeout_ms?: number;
}

export interface SmtpTransport {
  /** Answers the recipients that were refused while others were taken. */
  send(envelope: { from: string; to: string[] }, message: Buffer): Promise<{ rejected: string[] }>;
  /** Connects and logs in. */
  verify(): Promise<void>;
  /** Cuts off what is under way. */
  close(): void;
}

type Callback<T> = (error?: Error | null, result?: T) => void;

/**
 * One connection for each message, taken step by step: the library reports a lost connection alike before and after the
 * message data, and whether the mail may be sent again depends on just that. Every failure is an `SmtpError`.
 */
export function defaultTransport(config: SmtpConfig, password?: string): SmtpTransport {
  const closing = new AbortController();

  async function inSession<T>(work: (session: SmtpSession) => Promise<T>): Promise<T> {
    const { default: Connection } = await import("nodemailer/lib/smtp-connection");
    const session = new SmtpSession(new Connection(connectionOptions(config)), closing.signal);
    try {
      await session.open(config.user && password ? { user: config.user, pass: password } : undefined);
      const result = await work(session);
      session.quit();
      return result;
    } catch (error) {
      session.close();
      const code = error instanceof Error && "responseCode" in error ? Number(error.responseCode) : undefined;
      throw new SmtpError(failureText(error, password), session.step, code);
    }
  }

  return {
    send: (envelope, message) => inSession((session) => session.send(envelope, message)),
    verify: () => inSession(async () => {}),
    close: () => closing.abort(new Error("the transport was closed")),
  };
}

class SmtpSession {
  step: SmtpStep = "connect";
  private readonly connection: SMTPConnection;
  private readonly signal: AbortSignal;
  private failCommand: (error: unknown) => void = () => {};

  constructor(connection: SMTPConnection, signal: AbortSignal) {
    this.connection = connection;
    this.signal = signal;
    connection.on("error", (error) => this.failCommand(error));
    // The library ends the connection just before it reports why.
    connection.on("end", () => setImmediate(() => this.failCommand(new Error("Connection closed"))));
  }

  async open(login: { user: string; pass: string } | undefined): Promise<void> {
    await this.command((done) => this.connection.connect(done));
    this.step = "login";
    if (login && this.connection.allowsAuth) await this.command((done) => this.connection.login(login, done));
  }

  async send(envelope: { from: string; to: string[] }, message: Buffer): Promise<{ rejected: string[] }> {
    this.step = "envelope";
    // The library reads the stream only once the server has asked for the data.
    const stream = new Readable({
      read: () => {
        this.step = "data";
        stream.push(message);
        stream.push(null);
      },
    });
    const sent = await this.command<{ rejected: string[] }>((done) => this.connection.send(envelope, stream, done));
    return { rejected: sent?.rejected ?? [] };
  }

  quit(): void {
    this.connection.quit();
  }

  close(): void {
    this.connection.close();
  }

  private async command<T>(start: (done: Callback<T>) => void): Promise<T | undefined> {
    this.signal.throwIfAborted();
    const { promise, resolve, reject } = Promise.withResolvers<T | undefined>();
    const abort = (): void => reject(this.signal.reason);
    this.failCommand = reject;
    this.signal.addEventListener("abort", abort);
    try {
      start((error, result) => (error ? reject(error) : resolve(result)));
      return await promise;
    } finally {
      this.signal.removeEventListener("abort", abort);
    }
  }
}

function connectionOptions({ host, port, secure, name, reject_unauthorized, timeout_ms }: SmtpConfig) {
  return {
    host,
    port,
    secure,
    ...(name && { name }),
    ...(reject_unauthorized !== undefined && { tls: { rejectUnauthorized: reject_unauthorized } }),
    connectionTimeout: CONNECT_TIMEOUT_MS,
    greetingTimeout: CONNECT_TIMEOUT_MS,
    socketTimeout: timeout_ms ?? SILENCE_TIMEOUT_MS,
  };
}

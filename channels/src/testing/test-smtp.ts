import { EventEmitter, once } from "node:events";
import type { AddressInfo, Socket } from "node:net";
import { buffer } from "node:stream/consumers";
import { simpleParser, type ParsedMail } from "mailparser";
import { SMTPServer, type SMTPServerSession } from "smtp-server";
import type { TestTls } from "./test-tls.ts";

const WAIT_TIMEOUT_MS = 60_000;

/** At "data" the whole message has arrived and is not taken; at "accepted" it is taken, and only the answer is missing. */
export type SmtpStep = "connect" | "auth" | "mail_from" | "rcpt_to" | "data" | "accepted";

export type SmtpFault = { step: SmtpStep; /** At "rcpt_to": for this recipient alone. */ recipient?: string } & (
  | { action: "refuse"; code: number; text?: string }
  | { action: "hang_up" }
  | { action: "stall" }
);

export interface PlannedFault {
  /** Settles when a client has run into the fault. */
  reached: Promise<void>;
  /** Lets a stalled client go on. */
  resume(): void;
}

export interface ReceivedMail {
  /** Who logged in. */
  user: string;
  /** The envelope's sender and recipients. */
  from: string;
  to: string[];
  raw: Buffer;
  parsed: ParsedMail;
}

export interface SmtpProvider {
  /** With it, no login is taken in the clear. */
  tls: TestTls | undefined;
  passwordOf(user: string): string | undefined;
  onAccepted(mail: ReceivedMail): Promise<void>;
}

/** A submission server that demands a login, keeps what it takes, and fails where a test tells it to. */
export class TestSmtp {
  readonly received: ReceivedMail[] = [];
  private readonly planned: { fault: SmtpFault; onReached(): void; resumed: Promise<void> }[] = [];
  private readonly socketsByPort = new Map<number | undefined, Socket>();
  private readonly arrivals = new EventEmitter();
  private readonly server: SMTPServer;

  constructor(provider: SmtpProvider) {
    const { tls } = provider;
    this.server = new SMTPServer({
      ...(tls
        ? { secure: tls.mode === "implicit", key: tls.key, cert: tls.cert }
        : { allowInsecureAuth: true, disabledCommands: ["STARTTLS"] }),
      disableReverseLookup: true,
      logger: false,
      closeTimeout: 1,
      onConnect: (session, done) => answer(this.pass("connect", session), done),
      onAuth: ({ username = "", password }, session, done) => {
        const login = this.pass("auth", session).then(() => {
          if (password !== provider.passwordOf(username)) throw refusal(535, "5.7.8 Authentication failed");
        });
        answer(login, (error) => done(error, { user: username }));
      },
      onMailFrom: (_address, session, done) => answer(this.pass("mail_from", session), done),
      onRcptTo: ({ address }, session, done) => answer(this.pass("rcpt_to", session, address), done),
      onData: (stream, session, done) =>
        answer(
          buffer(stream).then((raw) => this.take(raw, session, provider)),
          done,
        ),
    });
    // Clients that are killed or cut off are what the tests are about.
    this.server.on("error", () => {});
    this.server.server.on("connection", (socket: Socket) => {
      const port = socket.remotePort;
      this.socketsByPort.set(port, socket);
      socket.once("close", () => this.socketsByPort.delete(port));
    });
  }

  async listen(): Promise<number> {
    await once(this.server.listen(0, "127.0.0.1"), "listening");
    return (this.server.server.address() as AddressInfo).port;
  }

  /** The next client that reaches the step meets the fault, and no later one. */
  failNext(fault: SmtpFault): PlannedFault {
    const reached = Promise.withResolvers<void>();
    const resumed = Promise.withResolvers<void>();
    this.planned.push({ fault, onReached: reached.resolve, resumed: resumed.promise });
    return { reached: reached.promise, resume: resumed.resolve };
  }

  /** The `count`th mail, once it is there. */
  async waitForMail(count = 1): Promise<ReceivedMail> {
    const signal = AbortSignal.timeout(WAIT_TIMEOUT_MS);
    for (;;) {
      const mail = this.received[count - 1];
      if (mail) return mail;
      await once(this.arrivals, "mail", { signal });
    }
  }

  async stop(): Promise<void> {
    for (const socket of this.socketsByPort.values()) socket.destroy();
    await new Promise<void>((resolve) => this.server.close(resolve));
  }

  private async take(raw: Buffer, session: SMTPServerSession, provider: SmtpProvider): Promise<void> {
    const { mailFrom, rcptTo } = session.envelope;
    const envelope = { from: mailFrom ? mailFrom.address : "", to: rcptTo.map(({ address }) => address) };
    await this.pass("data", session);
    const mail = { user: String(session.user), ...envelope, raw, parsed: await simpleParser(raw) };
    await provider.onAccepted(mail);
    this.received.push(mail);
    this.arrivals.emit("mail");
    await this.pass("accepted", session);
  }

  private async pass(step: SmtpStep, session: SMTPServerSession, recipient?: string): Promise<void> {
    const plan = this.planned.find(({ fault }) => fault.step === step && (fault.recipient ?? recipient) === recipient);
    if (!plan) return;
    this.planned.splice(this.planned.indexOf(plan), 1);
    plan.onReached();
    const { fault } = plan;
    if (fault.action === "stall") return plan.resumed;
    if (fault.action === "refuse") throw refusal(fault.code, fault.text ?? "Refused");
    this.socketsByPort.get(session.remotePort)?.destroy();
    throw refusal(421, "Hung up");
  }
}

function refusal(responseCode: number, text: string): Error {
  return Object.assign(new Error(text), { responseCode });
}

function answer(step: Promise<void>, reply: (error?: Error) => void): void {
  step.then(() => reply(), reply);
}

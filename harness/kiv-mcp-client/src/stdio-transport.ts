import type { Readable } from "node:stream";
import { ReadBuffer, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import type { ManagedProcess } from "@quorvane-ai/kiv-subprocess";
import { sleep } from "@quorvane-ai/kiv-util-values";
import type { ClientConfig } from "./config.ts";
import { McpLocalError } from "./errors.ts";
import type { ServerSite } from "./server-site.ts";

/** Room for the largest image that the attachment store takes, as base64. */
const MAX_MESSAGE_BYTES = 32 * 1024 * 1024;
const MAX_LOG_LINE = 4096;
/** How long the output of a server that has ended is still read: a program that it started may hold the pipes. */
const DRAIN_MS = 200;

/** Talks to a server that runs as a child of the subprocess service, which ends all that the server starts. */
export class StdioTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  private readonly site: ServerSite;
  private readonly config: ClientConfig;
  private readonly lose: (reason: unknown) => void;
  private readonly buffer = new ReadBuffer({ maxBufferSize: MAX_MESSAGE_BYTES });
  private child: ManagedProcess | undefined;
  private lastLogLine = "";

  constructor(site: ServerSite, config: ClientConfig, lose: (reason: unknown) => void) {
    this.site = site;
    this.config = config;
    this.lose = lose;
  }

  async start(): Promise<void> {
    const { command, args, cwd, env, closeTimeoutMs } = this.config;
    const child = this.site.ctx.subprocess.spawn({
      argv: [command, ...args],
      cwd: cwd || process.cwd(),
      env,
      stdio: { stdin: "pipe", stdout: "pipe", stderr: "pipe" },
      graceMs: Math.ceil(closeTimeoutMs / 3),
    });
    this.child = child;
    // A broken pipe is no news of its own: the end of the process follows, and says more.
    child.stdin?.on("error", () => {});
    child.stdout?.on("data", (chunk: Buffer) => this.receive(chunk)).on("error", this.lose);
    const logged = child.stderr && this.logLines(child.stderr).catch(this.lose);
    void child.done.then(async ({ exitCode, signal }) => {
      await Promise.race([logged, sleep(DRAIN_MS)]);
      const lastWords = this.lastLogLine && `: ${this.lastLogLine}`;
      this.lose(new McpLocalError(`the server ended with ${signal ?? `status ${exitCode}`}${lastWords}`));
    }, this.lose);
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.child?.stdin?.write(serializeMessage(message));
  }

  /** Only begins the end; `whenEnded` confirms it. */
  async close(): Promise<void> {
    this.child?.stdin?.end();
    this.child?.terminate();
    this.onclose?.();
  }

  async whenEnded(): Promise<void> {
    if (this.child?.pid !== undefined) await this.child.waitForExit();
  }

  private receive(chunk: Buffer): void {
    try {
      this.buffer.append(chunk);
    } catch (error) {
      this.lose(error);
      return;
    }
    for (;;) {
      try {
        const message = this.buffer.readMessage();
        if (message === null) return;
        this.onmessage?.(message);
      } catch {
        // The parser's own message would quote a piece of the line, in which a credential can't be recognised.
        this.site.log("debug", "ignored a line of output that is no MCP message");
      }
    }
  }

  /** Whole lines only: a credential that was cut in two would not be masked. */
  private async logLines(stream: Readable): Promise<void> {
    let rest = "";
    for await (const text of stream.setEncoding("utf8") as AsyncIterable<string>) {
      const lines = (rest + text).split("\n");
      rest = (lines.pop() ?? "").slice(0, MAX_LOG_LINE + 1);
      for (const line of lines) this.logLine(line);
    }
    this.logLine(rest);
  }

  private logLine(line: string): void {
    if (line.trim() === "") return;
    this.lastLogLine = line.length > MAX_LOG_LINE ? "(a line too long to show)" : line.trim();
    this.site.log("debug", `stderr: ${this.lastLogLine}`);
  }
}

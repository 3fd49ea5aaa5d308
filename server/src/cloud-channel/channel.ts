import type { ServerFrame, SessionFrame } from "@plenvaro/contracts/cloud/channel-frames";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { cloudFrameOf } from "./cloud-frames.ts";
import { type ExchangeOptions, Exchanges } from "./exchanges.ts";

export interface ChannelOptions extends ExchangeOptions {
  url: string;
  /** Asked at each attempt to connect. Without one that attempt is left out. */
  token(): string | undefined;
  onChange?(isOnline: boolean): void;
  onSessionFrame?(frame: SessionFrame): void;
}

const MAX_BACKOFF_MS = 60_000;
/** After a laptop has slept, a socket can look open for hours. One that is silent between two pings is given up. */
export const PING_MS = 30_000;
const MAX_UNSENT_BYTES = 4 * 1024 * 1024;
const DRAIN_PAUSE_MS = 20;

/** A WebSocket to the cloud that comes back after a drop, until it is closed. Its timers keep no process alive. */
export class Channel {
  private readonly options: ChannelOptions;
  private socket: WebSocket | undefined;
  private hangUp: (() => void) | undefined;
  private retry: NodeJS.Timeout | undefined;
  private attempt = 0;

  constructor(options: ChannelOptions) {
    this.options = options;
    this.connect();
  }

  get isOnline(): boolean {
    return this.socket?.readyState === WebSocket.OPEN;
  }

  /** Also aborts what is in flight. */
  close(): void {
    clearTimeout(this.retry);
    this.hangUp?.();
  }

  private connect(): void {
    const token = this.options.token();
    if (token === undefined) return this.scheduleReconnect();
    let socket: WebSocket;
    try {
      socket = new WebSocket(this.options.url, { headers: { authorization: `Bearer ${token}` } });
    } catch (error) {
      this.options.report(error);
      return this.scheduleReconnect();
    }
    const exchanges = new Exchanges(this.options, (frame) => sendOn(socket, frame));
    let wasHeard = true;
    const pings = setInterval(() => {
      if (!wasHeard) return this.scheduleReconnect();
      wasHeard = false;
      void sendOn(socket, { type: "ping" });
    }, PING_MS).unref();

    socket.onopen = () => {
      wasHeard = true;
      this.options.onChange?.(true);
    };
    socket.onclose = () => this.scheduleReconnect();
    socket.onmessage = ({ data }) => {
      // Only now: a cloud that accepts a socket and drops it at once is no reason to come back faster.
      this.attempt = 0;
      wasHeard = true;
      this.receive(data, exchanges);
    };
    this.socket = socket;
    this.hangUp = () => {
      this.socket = this.hangUp = undefined;
      socket.onopen = socket.onclose = socket.onmessage = null;
      clearInterval(pings);
      exchanges.abortAll();
      socket.close();
    };
  }

  private receive(message: unknown, exchanges: Exchanges): void {
    const frame = cloudFrameOf(message);
    if (frame?.type === "request" || frame?.type === "socket") void exchanges.serve(frame);
    else if (frame?.type === "message") exchanges.pass(frame.id, frame.text);
    else if (frame?.type === "abort") exchanges.abort(frame.id);
    else if (frame?.type === "helper" || frame?.type === "ended") this.options.onSessionFrame?.(frame);
  }

  private scheduleReconnect(): void {
    this.hangUp?.();
    this.attempt += 1;
    const waitMs = Math.min(MAX_BACKOFF_MS, 500 * 2 ** Math.min(this.attempt, 6));
    this.retry = setTimeout(() => this.connect(), waitMs).unref();
    this.options.onChange?.(false);
  }
}

async function sendOn(socket: WebSocket, frame: ServerFrame): Promise<void> {
  const isOpen = () => socket.readyState === WebSocket.OPEN;
  if (isOpen()) socket.send(JSON.stringify(frame));
  // The socket announces no drain.
  while (isOpen() && socket.bufferedAmount > MAX_UNSENT_BYTES) await sleep(DRAIN_PAUSE_MS);
}

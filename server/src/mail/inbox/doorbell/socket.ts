import { DOORBELL_HEARTBEAT_MS, DOORBELL_WS_PROTOCOL_VERSION } from "@plenvaro/contracts/social";
import { decodeWsMessage } from "./addresses.ts";

const BACKOFF_MS = [1000, 5000, 15_000, 60_000, 300_000];
const MISSED_HEARTBEATS = 3;

export interface SocketOptions {
  /** Nothing while there is nowhere to dial, or dialling isn't allowed. */
  dial(): WebSocket | undefined;
  onFrame(frame: unknown): void;
}

/** The cloud's push line. After a loss it dials again, ever more slowly, until it is closed. */
export class DoorbellSocket {
  private readonly options: SocketOptions;
  private socket: WebSocket | undefined;
  private heartbeat: NodeJS.Timeout | undefined;
  private reconnect: NodeJS.Timeout | undefined;
  private attempt = 0;

  constructor(options: SocketOptions) {
    this.options = options;
  }

  get isConnected(): boolean {
    return this.socket?.readyState === WebSocket.OPEN;
  }

  /** Does nothing while it is connected, connecting or waiting to dial again. */
  open(): void {
    if (this.socket || this.reconnect) return;
    const socket = (this.socket = this.options.dial());
    if (!socket) return;
    let unanswered = 0;
    const lost = (): void => {
      if (this.socket === socket) this.redial();
    };
    // It also ends a dial that hangs.
    this.heartbeat = setInterval(() => {
      if (++unanswered > MISSED_HEARTBEATS) return lost();
      if (this.isConnected) socket.send(JSON.stringify({ type: "ping" }));
    }, DOORBELL_HEARTBEAT_MS).unref();
    socket.binaryType = "arraybuffer";
    socket.addEventListener("open", () =>
      socket.send(JSON.stringify({ type: "hello", version: DOORBELL_WS_PROTOCOL_VERSION })),
    );
    socket.addEventListener("message", ({ data }) => {
      if (this.socket !== socket) return;
      unanswered = this.attempt = 0;
      this.options.onFrame(decodeWsMessage(data as string | ArrayBuffer));
    });
    socket.addEventListener("close", lost);
    socket.addEventListener("error", lost);
  }

  close(): void {
    const { socket } = this;
    clearInterval(this.heartbeat);
    clearTimeout(this.reconnect);
    this.socket = this.reconnect = undefined;
    this.attempt = 0;
    socket?.close();
  }

  private redial(): void {
    const { attempt } = this;
    this.close();
    this.attempt = Math.min(attempt + 1, BACKOFF_MS.length - 1);
    this.reconnect = setTimeout(() => {
      this.reconnect = undefined;
      this.open();
    }, BACKOFF_MS[attempt]).unref();
  }
}

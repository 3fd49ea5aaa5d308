// The team tunnel and remote assist speak the same protocol: one JSON object in each text message of a WebSocket that
// the server opened. The cloud picks an `id` for each exchange. Bytes travel in base64.

/** A visitor's request, or with the type "socket" their wish to open a WebSocket. */
export interface RequestFrame {
  type: "request" | "socket";
  id: string;
  method: string;
  /** With its query, as the visitor sent it. */
  path: string;
  /** By names in lower case. */
  headers: Record<string, string>;
  body?: string | undefined;
}

/** Of a visitor's WebSocket, either way. */
type MessageFrame = { type: "message"; id: string; text: string };

/** The exchange ends unfinished, or the visitor's WebSocket has closed. */
type AbortFrame = { type: "abort"; id: string };

/** Only in remote assist. Without a name, the support person has left. */
export type SessionFrame = { type: "helper"; name?: string | undefined } | { type: "ended" };

export type FrameFromCloud = RequestFrame | MessageFrame | AbortFrame | SessionFrame | { type: "pong" };

export type ServerFrame =
  /** The status 101 accepts a WebSocket. */
  | { type: "head"; id: string; status: number; headers: [name: string, value: string][] }
  | { type: "chunk"; id: string; bytes: string }
  | { type: "end"; id: string }
  | MessageFrame
  | AbortFrame
  | { type: "ping" };

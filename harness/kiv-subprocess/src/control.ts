import { Socket } from "node:net";
import type { Duplex } from "node:stream";

/** Tells a program that it has a control channel. */
export const SUBPROCESS_CONTROL_ENV = "KIV_SUBPROCESS_CONTROL";

/** Where the program finds the channel. */
export const SUBPROCESS_CONTROL_FD = 7;

/** Called once by a program that was started with a control channel: its end of the channel. */
export function openInheritedControlChannel(): Duplex {
  const marker = process.env[SUBPROCESS_CONTROL_ENV];
  // What this program starts has no such channel.
  delete process.env[SUBPROCESS_CONTROL_ENV];
  if (marker !== "pipe") throw new Error("subprocess control channel was not inherited");
  return new Socket({ fd: SUBPROCESS_CONTROL_FD, readable: true, writable: true, allowHalfOpen: true });
}

import { SUBPROCESS_CONTROL_FD, type SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import type { ChildProcess } from "node:child_process";
import { closeSync } from "node:fs";
import { Socket } from "node:net";
import { type Duplex, PassThrough } from "node:stream";
import { type LinuxPipe, openLinuxPipe } from "./libc.ts";

/** What each descriptor of the child is: nothing, a pipe to the harness, or a descriptor of the harness. */
export type DescriptorPlan = ("ignore" | "pipe" | "overlapped" | number)[];

export function descriptorPlan({ stdin, stdout, stderr, control, status }: SubprocessSpec["stdio"]): DescriptorPlan {
  const plan: DescriptorPlan = [
    stdin === "ignore" ? "ignore" : "pipe",
    stdout === "inherit" ? 1 : "pipe",
    stderr === "inherit" ? 2 : "pipe",
  ];
  // SUBPROCESS_STATUS_FD is the one after the standard streams.
  if (status) plan.push("pipe");
  if (!control) return plan;
  while (plan.length < SUBPROCESS_CONTROL_FD) plan.push("ignore");
  // The same as "pipe" but on Windows, where the child's end needs it to be read and written at once.
  return [...plan, "overlapped"];
}

/** The streams between the harness and one child. */
export interface ChildChannels {
  readonly plan: DescriptorPlan;
  /** Called when the child has its own ends, or has failed to start. */
  handOver(): void;
  /** The harness's end of a piped descriptor. */
  end(descriptor: number, child: ChildProcess | undefined): Duplex;
}

/**
 * The runtime's own pipes are sockets, and Linux can't open a socket by name: a program that writes to /dev/stderr would
 * fail. So the standard streams are real pipes there.
 */
export function openChannels(stdio: SubprocessSpec["stdio"], platform: NodeJS.Platform): ChildChannels {
  const plan = descriptorPlan(stdio);
  const ends = new Map<number, Duplex>();
  const childEnds: number[] = [];
  for (const [descriptor, kind] of plan.entries()) {
    const pipe = platform === "linux" && kind === "pipe" ? tryLinuxPipe() : undefined;
    if (!pipe) continue;
    const writes = descriptor === 0;
    const [ownEnd, childEnd] = writes ? [pipe.writeEnd, pipe.readEnd] : [pipe.readEnd, pipe.writeEnd];
    plan[descriptor] = childEnd;
    childEnds.push(childEnd);
    ends.set(descriptor, new Socket({ fd: ownEnd, readable: !writes, writable: writes }));
  }
  return {
    plan,
    handOver: () => childEnds.forEach((descriptor) => closeSync(descriptor)),
    end: (descriptor, child) => ends.get(descriptor) ?? (child?.stdio[descriptor] as Duplex | null) ?? endedStream(),
  };
}

/** On failure the runtime's socket serves instead. If descriptors have run out, the spawn reports that. */
function tryLinuxPipe(): LinuxPipe | undefined {
  try {
    return openLinuxPipe();
  } catch {
    return undefined;
  }
}

/** Stands in for the stream of a process that failed to start. */
function endedStream(): Duplex {
  return new PassThrough().end();
}

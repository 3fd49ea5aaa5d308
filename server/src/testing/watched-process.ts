import type { ChildProcess } from "node:child_process";
import { EventEmitter, once } from "node:events";

/** A child, with all that it has printed. */
export class WatchedProcess {
  readonly child: ChildProcess;
  /** Its exit code, or the name of the signal that ended it. */
  readonly ended: Promise<number | string>;
  private readonly changes = new EventEmitter();
  private printed = "";
  private hasEnded = false;

  constructor(child: ChildProcess) {
    this.child = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", (text: string) => {
        this.printed += text;
        this.changes.emit("change");
      });
    }
    this.ended = once(child, "close").then(([code, signal]) => {
      this.hasEnded = true;
      this.changes.emit("change");
      return (code ?? signal) as number | string;
    });
  }

  /** Standard output and standard error together. */
  output(): string {
    return this.printed;
  }

  /** Gives the pattern's first group, or else all that it matched. Fails when the child ends without printing it. */
  async waitForOutput(pattern: RegExp): Promise<string> {
    for (;;) {
      const match = pattern.exec(this.printed);
      if (match) return match[1] ?? match[0];
      if (this.hasEnded) throw new Error(`The process ended without printing ${pattern}:\n${this.printed}`);
      await once(this.changes, "change");
    }
  }

  kill(signal: NodeJS.Signals = "SIGKILL"): Promise<number | string> {
    this.child.kill(signal);
    return this.ended;
  }
}

import type { RunStep } from "@plenvaro/api";
import type { JsonValue } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { toolLine } from "./partial-run-log.ts";

export interface StepRecord {
  text: string;
  status: RunStep["status"];
  /** How a page was read. */
  via?: string;
  reason?: string;
  /** In milliseconds since the epoch. */
  started: number;
  ended?: number;
}

const VIA_WORDS = new Map([
  ["api", "官方接口"],
  ["fetch", "直接读取"],
  ["reader", "内置读页"],
  ["browser", "浏览器"],
  ["extension", "浏览器插件"],
]);

export function stepOf({ text, status, via = "", reason, started, ended }: StepRecord): RunStep {
  const word = VIA_WORDS.get(via);
  return {
    text: word === undefined ? text : `${text}（${word}）`,
    status,
    ...(status === "error" && reason !== undefined && { reason }),
    ...(ended !== undefined && { seconds: Math.max(0, Math.round((ended - started) / 1000)) }),
  };
}

/** A run's tool calls, as a person who watches it sees them. */
export class StepLog {
  private readonly byCallId = new Map<string, StepRecord & { tool: string }>();
  private readonly clock: Clock;

  constructor(clock: Clock) {
    this.clock = clock;
  }

  begin(call_id: string, tool: string, input: JsonValue): void {
    const text = toolLine({ tool, input: isJsonObject(input) ? input : {} });
    this.byCallId.set(call_id, { tool, text, status: "running", started: this.nowMs() });
  }

  /** A tool's result doesn't say which call it answers: it is the oldest open one of that tool. */
  noteVia(tool: string, via: string): void {
    const step = this.byCallId.values().find((open) => open.tool === tool && open.status === "running");
    if (step) step.via = via;
  }

  end(call_id: string, status: StepRecord["status"], reason: string | undefined): void {
    const step = this.byCallId.get(call_id);
    if (step) Object.assign(step, { status, reason, ended: this.nowMs() });
  }

  live(): RunStep[] {
    return Array.from(this.byCallId.values(), stepOf);
  }

  private nowMs(): number {
    return Date.parse(this.clock.now());
  }
}

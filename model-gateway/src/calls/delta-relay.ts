import type { CompletionDelta } from "../call.ts";

/** Stands between a call's attempts and its listener, who must never hear two answers run together. */
export class DeltaRelay {
  /** The text that the listener has. */
  text = "";
  /** All that the latest attempt has streamed, its reasoning too, whether anybody listens or not. */
  written = "";
  private attempt = 0;
  private readonly listener: ((delta: CompletionDelta) => void) | undefined;

  constructor(listener: ((delta: CompletionDelta) => void) | undefined) {
    this.listener = listener;
  }

  /** The `on_delta` for the attempt that starts now. */
  open(): (delta: CompletionDelta) => void {
    const { listener, attempt } = this;
    return (delta) => {
      if (attempt !== this.attempt || delta.type === "reset") return;
      this.written += delta.text;
      if (!listener) return;
      if (delta.type === "text") this.text += delta.text;
      listener(delta);
    };
  }

  /** Whatever the attempt still sends is dropped. */
  close(): void {
    this.attempt += 1;
  }

  takeBack(): void {
    if (this.written) this.listener?.({ type: "reset" });
    this.written = "";
    this.text = "";
  }
}

import type { CompletionDelta } from "../call.ts";

/** Stands between a call's attempts and its listener, who must never hear two answers run together. */
export class DeltaRelay {
  /** The text that the listener has. */
  text = "";
  private heard = false;
  private attempt = 0;
  private readonly listener: ((delta: CompletionDelta) => void) | undefined;

  constructor(listener: ((delta: CompletionDelta) => void) | undefined) {
    this.listener = listener;
  }

  /** The `on_delta` for the attempt that starts now. Nothing when nobody listens. */
  open(): ((delta: CompletionDelta) => void) | undefined {
    const { listener, attempt } = this;
    if (!listener) return undefined;
    return (delta) => {
      if (attempt !== this.attempt) return;
      this.heard = true;
      if (delta.type === "text") this.text += delta.text;
      listener(delta);
    };
  }

  /** Whatever the attempt still sends is dropped. */
  close(): void {
    this.attempt += 1;
  }

  takeBack(): void {
    if (this.heard) this.listener?.({ type: "reset" });
    this.heard = false;
    this.text = "";
  }
}

const FEEDBACK_ERRORS_MAX = 50;
const LONGEST_LINE = 4_000;
const LONGEST_PENDING = 8_000;

export interface ErrorRing {
  push(text: string): void;
  /** Oldest first. */
  lines(): string[];
}

export function createErrorRing(limit = FEEDBACK_ERRORS_MAX): ErrorRing {
  const kept: string[] = [];
  return {
    push(text) {
      for (const line of text.split("\n").map((each) => each.trim())) {
        if (line !== "") kept.push(line.slice(0, LONGEST_LINE));
        if (kept.length > limit) kept.shift();
      }
    },
    lines: () => [...kept],
  };
}

/** Copies every whole line that is written to the stream into the ring. The function returned takes the tap away. */
export function tapStderr(
  ring: ErrorRing,
  stream: Pick<NodeJS.WritableStream, "write"> = process.stderr,
  skip: (line: string) => boolean = () => false,
): () => void {
  // oxlint-disable-next-line typescript/unbound-method -- it is called on the stream, and put back as it was
  const replaced = stream.write;
  let pending = "";

  const hear = (chunk: unknown): void => {
    const text = chunk instanceof Uint8Array ? new TextDecoder().decode(chunk) : typeof chunk === "string" ? chunk : "";
    const lines = (pending + text).split("\n");
    pending = lines.pop() ?? "";
    if (pending.length > LONGEST_PENDING) pending = "";
    for (const line of lines) if (!skip(line)) ring.push(line);
  };
  const wrapper = (...args: unknown[]): boolean => {
    try {
      hear(args[0]);
    } catch {
      // To report it would be to write here again.
    }
    return Reflect.apply(replaced, stream, args) as boolean;
  };

  stream.write = wrapper;
  return () => {
    if (stream.write === wrapper) stream.write = replaced;
  };
}

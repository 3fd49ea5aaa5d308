/** An error with its causes, as one text: "sending failed: connection lost: [reset; timed out]". */
export function errorChain(value: unknown): string {
  return render(value, new Set());
}

/** `path` holds the values that are being rendered. A value that two branches share is rendered in both. */
function render(value: unknown, path: Set<unknown>): string {
  if (path.has(value)) return "<circular cause>";
  path.add(value);
  try {
    return Error.isError(value) ? renderError(value, path) : renderOther(value);
  } catch {
    return "<unrenderable value>";
  } finally {
    path.delete(value);
  }
}

function renderError(error: Error, path: Set<unknown>): string {
  let text = error.message || error.name;
  if (error instanceof AggregateError && error.errors.length > 0) {
    text += ` [${error.errors.map((member) => render(member, path)).join("; ")}]`;
  }
  if (error.cause === undefined || error.cause === null) return text;
  const cause = render(error.cause, path);
  return cause === "" || cause === error.message ? text : `${text}: ${cause}`;
}

function renderOther(value: unknown): string {
  if (typeof value === "object" && value !== null) {
    const message = Object.getOwnPropertyDescriptor(value, "message")?.value as unknown;
    if (typeof message === "string") return message;
  }
  return String(value);
}

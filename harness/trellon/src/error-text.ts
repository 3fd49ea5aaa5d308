import { foreignFrames } from "./failure-trace.ts";

/**
 * An error for a person: what happened, where in their own code, and those causes that the message doesn't tell already.
 * Other members stay out: an error may carry the whole request that failed, credentials included.
 */
export function errorText(error: Error): string {
  let text = "";
  // A set, because causes can go round in a circle.
  const causes = new Set<unknown>([error]);
  for (const cause of causes) {
    if (!(cause instanceof Error)) continue;
    causes.add(cause.cause);
    // A refused connection says nothing itself: its members tell what was tried.
    if (cause instanceof AggregateError) for (const member of cause.errors) causes.add(member);
    if (text !== "" && text.includes(cause.message)) continue;
    const headline = String(cause)
      .replace(/^Error: /, "")
      .trimEnd();
    const trace = cause.stack?.slice(cause.stack.indexOf(cause.message) + cause.message.length) ?? "";
    text += [text === "" ? headline : `\n  because of ${headline}`, ...foreignFrames(trace)].join("\n");
  }
  return text;
}

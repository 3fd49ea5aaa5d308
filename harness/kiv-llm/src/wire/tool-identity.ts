import { createHash } from "node:crypto";

/** Of names and ids, on the strictest wire. */
const LONGEST = 64;

/** A name that every wire accepts: ASCII letters, digits, "_" and "-". */
export function wireToolName(name: string, longest = LONGEST): string {
  return name.replaceAll(/[^\w-]/g, "_").slice(0, longest) || "_";
}

/**
 * Valid and unique ids for the tool calls of one conversation. Some models repeat an id or count from zero in every
 * turn, and other providers use other characters. An id depends only on those before it, so that a growing
 * conversation keeps its cached prefix.
 */
export class WireCallIds {
  private readonly longest: number;
  private readonly taken = new Set<string>();
  private readonly unanswered = new Map<string, string[]>();

  constructor(longest = LONGEST) {
    this.longest = longest;
  }

  /** The id for the next call: its own, if that will do. */
  forCall(id: string): string {
    const isUsable = id.length <= this.longest && /^[\w-]+$/.test(id) && !this.taken.has(id);
    const wireId = isUsable
      ? id
      : `call_${createHash("sha256").update(`${this.taken.size} ${id}`).digest("hex").slice(0, 24)}`;
    this.taken.add(wireId);
    this.unanswered.set(id, [...(this.unanswered.get(id) ?? []), wireId]);
    return wireId;
  }

  /** The id for a result. Calls that shared an id are answered in their order. */
  forResult(id: string): string {
    return this.unanswered.get(id)?.shift() ?? id;
  }
}

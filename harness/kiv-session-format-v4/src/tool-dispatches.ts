/*
 * Pairs the start of each program's tool call with its settlement, by subCallId. Both go through
 * identify, which checks the ids and the place under a parent, before start records the call or
 * settle compares it with the record.
 */
import { SessionFormatError } from "@quorvane-ai/kiv-session-format";
import { deepEqualJson, isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";

interface Dispatch {
  readonly start: JsonObject;
  isSettled: boolean;
}

const IDENTITY = ["rootCallId", "parentCallId", "name", "arguments"] as const;

/** The tool calls that programs made, each a start and at most one settlement. */
export class ToolDispatches {
  /**
   * Settled calls stay in the map, so their ids can't be used again and later calls can still name
   * them as parent.
   */
  private readonly bySubCall = new Map<string, Dispatch>();

  start(data: unknown): void {
    const { dispatch, subCallId } = this.identify(data);
    if (this.bySubCall.has(subCallId)) throw new SessionFormatError("PTC dispatch repeats subCallId");
    this.bySubCall.set(subCallId, { start: dispatch, isSettled: false });
  }

  settle(data: unknown): void {
    const { dispatch, subCallId } = this.identify(data);
    const known = this.bySubCall.get(subCallId);
    if (known === undefined || known.isSettled) throw new SessionFormatError("PTC dispatch has no unique start");
    // Arguments are compared as JSON values: { a: 1, b: 2 } matches { b: 2, a: 1 }.
    if (!IDENTITY.every((name) => deepEqualJson(dispatch[name], known.start[name]))) {
      throw new SessionFormatError("PTC dispatch does not match its start");
    }
    known.isSettled = true;
  }

  private identify(data: unknown): { dispatch: JsonObject; subCallId: string } {
    // Data that isn't an object becomes an empty one, which the id check below refuses.
    const dispatch = isJsonObject(data) ? data : {};
    const { subCallId, rootCallId, parentCallId } = dispatch;
    if (typeof subCallId !== "string" || typeof rootCallId !== "string" || typeof parentCallId !== "string") {
      throw new SessionFormatError("PTC dispatch requires subCallId, rootCallId and parentCallId");
    }
    const known = this.bySubCall.get(subCallId);
    if (known !== undefined && known.start.rootCallId !== rootCallId) {
      throw new SessionFormatError("PTC dispatch changes its rootCallId");
    }
    // The parent is the root itself or a call already recorded under the same root. With root "r"
    // and call "1" recorded, parent "1" passes; an unrecorded "9" yields undefined and is refused.
    if (parentCallId !== rootCallId && this.bySubCall.get(parentCallId)?.start.rootCallId !== rootCallId) {
      throw new SessionFormatError("PTC parentCallId does not belong to rootCallId");
    }
    return { dispatch, subCallId };
  }
}

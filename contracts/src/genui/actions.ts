/*
 * Turns the action text that a model gives a node into one of six typed actions, or refuses it
 * with undefined. The text is split at its colons into a kind and an argument, and an argument
 * that names a place, tool, service or setup must match a pattern. Normalizing parses and prints
 * again, so one action has one spelling.
 */
import { cutText } from "../text/cut-text.ts";
import { textOf } from "../text/lenient.ts";

export type GenuiAction =
  | { kind: "say"; text?: string }
  | { kind: "submit" }
  | { kind: "open"; to: string }
  | { kind: "tool"; tool: string }
  | { kind: "connect"; services: string[] }
  | { kind: "setup"; target: string };

/**
 * Longer texts are refused outright, while a say text within this length is only cut.
 */
const ACTION_MAX = 300;
const SAY_MAX = 200;
const SERVICES_MAX = 4;

/** A place of the workstation, by name or by path. It can't name another host or climb out of its path. */
const OPEN_TARGET = /^\/?[\w-]+(?:\/[\w-]+)*(?:\?[\w=&%.-]*)?$/;
const TOOL_NAME = /^[a-z][\w.-]{0,79}$/i;
const SERVICE_NAME = /^[a-z0-9][\w.-]{0,63}$/i;
const SETUP_TARGET = /^[a-z][\w.:-]{0,79}$/i;
/** Models make up actions such as "confirm" or "选这个", and mean: send the button's label. */
const LABEL_WORD = /^[\p{L}\p{N}_-]{1,40}$/u;
const URL_SCHEME = /^(?:https?|javascript|vbscript|data|file|blob|ftp|mailto|tel)$/;

export function parseGenuiAction(raw: unknown): GenuiAction | undefined {
  if (textOf(raw).length > ACTION_MAX) return undefined;
  // Later colons are joined again below: "setup:a:b" has the target "a:b".
  const [first = "", ...others] = textOf(raw).trim().split(":");
  const head = first.toLowerCase();
  const rest = others.join(":").trim();
  switch (head) {
    case "say":
      return rest === "" ? { kind: "say" } : { kind: "say", text: cutText(rest, SAY_MAX).trimEnd() };
    case "submit":
      return { kind: "submit" };
    case "open":
      return OPEN_TARGET.test(rest) ? { kind: "open", to: rest } : undefined;
    case "tool": {
      // The filter numbers tool actions. With its number left on, "tool:send#2" would fail the
      // name test at the next reading.
      const tool = rest.replace(/#\d+$/, "");
      return TOOL_NAME.test(tool) ? { kind: "tool", tool } : undefined;
    }
    case "connect": {
      // Names after the fourth fall away untested; a bad one among the first four refuses the
      // action.
      const services = (rest.match(/[^,+\s]+/g) ?? []).slice(0, SERVICES_MAX);
      const isValid = services.length > 0 && services.every((service) => SERVICE_NAME.test(service));
      return isValid ? { kind: "connect", services } : undefined;
    }
    case "setup":
      return SETUP_TARGET.test(rest) ? { kind: "setup", target: rest } : undefined;
    default:
      // Only the head counts, so "confirm:yes" becomes a bare say. "https" would pass as a label
      // word too, hence the second test.
      return LABEL_WORD.test(head) && !URL_SCHEME.test(head) ? { kind: "say" } : undefined;
  }
}

export function normalizeGenuiAction(raw: unknown): string | undefined {
  const action = parseGenuiAction(raw);
  return action && actionText(action);
}

function actionText(action: GenuiAction): string {
  switch (action.kind) {
    case "say":
      return action.text === undefined ? "say" : `say:${action.text}`;
    case "submit":
      return "submit";
    case "open":
      return `open:${action.to}`;
    case "tool":
      return `tool:${action.tool}`;
    case "connect":
      return `connect:${action.services.join(",")}`;
    case "setup":
      return `setup:${action.target}`;
  }
}

import { cutText } from "../text/cut-text.ts";
import { listOf, recordOf, singleSpaced, textOf, textsOf } from "../text/lenient.ts";

const REASON_MAX = 200;

/** Why a read failed, when it tried every route and none of them worked. */
export function attemptsAllFailed(result: unknown): string | undefined {
  const { attempts: own, source, next, missing, ok } = recordOf(result);
  const attempts = listOf(listOf(own).length > 0 ? own : recordOf(source).attempts).map(recordOf);
  if (attempts.length === 0 || attempts.some(({ outcome }) => textOf(outcome) === "" || outcome === "ok")) {
    return undefined;
  }
  if (ok !== false && oneLine(next) === "" && oneLine(missing) === "") return undefined;
  return reasonOf(result, oneLine(attempts.at(-1)?.reason) || `试了 ${attempts.length} 条路都没通`);
}

/** What a result says about its own failure, for a person. Its `next` is left out: that speaks to the agent. */
export function reasonOf(result: unknown, fallback: string): string {
  const { reason, message, missing } = recordOf(result);
  return oneLine(message) || oneLine(reason) || oneLine(missing) || fallback;
}

/** A text, or a list of texts, as one short line. */
function oneLine(value: unknown): string {
  const texts = textsOf(Array.isArray(value) ? value : [value]).map(singleSpaced);
  return cutText(texts.filter((text) => text !== "").join("；"), REASON_MAX);
}

import { recordOf, textOf, textsOf } from "../text/lenient.ts";
import { siteLabelOf } from "./hosts.ts";
import {
  knownReason,
  READ_KIND_WORDS,
  READ_REASONS,
  type ReadKind,
  type ReadReason,
  type ReadStep,
} from "./read-reasons.ts";

const REPORTED_EVIDENCE = 4;
const NAMED_MISSING_PARTS = 3;

/** The outcome of every read by an agent, whichever road it took. */
export interface ReadVerdict {
  kind: ReadKind;
  ok: boolean;
  reason: ReadReason;
  step: ReadStep;
  /** One sentence for the agent. */
  says: string;
  evidence: string[];
  /** The road: "rindle", "plenvaro". */
  via?: string;
  url?: string;
  site?: string;
  chars?: number;
  /** The page stays open in the scripted browser, for a person to act on. */
  held?: true;
  /** The task space that holds it there. */
  rindle_space?: string;
}

export interface ReadVerdictExtra extends Partial<
  Pick<ReadVerdict, "step" | "says" | "evidence" | "via" | "url" | "chars" | "rindle_space">
> {
  /** What on the page gave the reason away. */
  hit?: string;
  held?: boolean;
}

/** What a tool tells the agent of a verdict. */
export interface ReadVerdictReport extends Pick<ReadVerdict, "says" | "step" | "reason" | "held" | "rindle_space"> {
  verdict: ReadKind;
  evidence?: string[];
  page?: string;
}

export function readVerdict(given: ReadReason, extra?: ReadVerdictExtra): ReadVerdict {
  const reason = knownReason(given);
  const { kind, step, says } = READ_REASONS[reason];
  const more = recordOf(extra);
  const hit = textOf(more.hit);
  const via = textOf(more.via);
  const url = textOf(more.url);
  const rindle_space = textOf(more.rindle_space);
  const chars = typeof more.chars === "number" ? more.chars : undefined;
  const evidence = textsOf(more.evidence);
  const detail = hit || (chars === undefined || kind === "walled" ? "" : `${chars} 字`);
  return {
    kind,
    ok: kind === "read",
    reason,
    step: extra?.step ?? step,
    says: textOf(more.says) || `${says}${detail && `（${detail}）`}。`,
    evidence: hit === "" || evidence.some((entry) => entry.includes(hit)) ? evidence : [hit, ...evidence],
    ...(via !== "" && { via }),
    ...(url !== "" && { url, site: siteLabelOf(url) }),
    ...(chars !== undefined && { chars }),
    ...(more.held === true && { held: true }),
    ...(rindle_space !== "" && { rindle_space }),
  };
}

export function readVerdictReport(verdict: ReadVerdict): ReadVerdictReport {
  const { kind, says, step, reason, evidence, held, url, rindle_space } = verdict;
  const word = READ_KIND_WORDS[kind];
  const waits = held === true && step === "wait_for_human";
  return {
    verdict: kind,
    says: says.startsWith(word) ? says : `${word}：${says}`,
    step,
    reason,
    ...(evidence.length > 0 && { evidence: evidence.slice(0, REPORTED_EVIDENCE) }),
    ...(waits && { held }),
    ...(waits && url !== undefined && { page: url }),
    ...(waits && rindle_space !== undefined && { rindle_space }),
  };
}

/** A read that succeeded and lacks parts is no success. */
export function withMissingParts(verdict: ReadVerdict, missing: readonly string[]): ReadVerdict {
  const parts = textsOf(missing);
  if (!verdict.ok || parts.length === 0) return verdict;
  const { evidence, via, url, chars } = verdict;
  const says = `只读到一部分：${parts.slice(0, NAMED_MISSING_PARTS).join("；")}。不要说读全了。`;
  return readVerdict("some_parts", { says, evidence: [...evidence, ...parts], via, url, chars });
}

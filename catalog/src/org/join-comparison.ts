import { byCloseness } from "./compare.ts";
import type { OrgMatch, OrgObjectKind } from "./objects.ts";

export type JoinVerdict = "same" | "similar" | "missing";

/**
 * - "merge": the company's object absorbs the person's.
 * - "use_company": the company's object stays as it is, and stands for the person's.
 * - "create": the company gets the person's object as a new one.
 * - "skip": it stays the person's own.
 */
export type JoinChoice = "merge" | "use_company" | "create" | "skip";

/** One line of the card by which a person's own objects are folded into a company's. */
export interface JoinComparison<Side> {
  kind: OrgObjectKind;
  unique_key: string;
  verdict: JoinVerdict;
  mine: Side;
  theirs?: Side;
  /** For "similar" only. */
  similarity?: number;
  reasons: readonly string[];
  suggested: JoinChoice;
  options: readonly JoinChoice[];
}

export interface BestMatch<Side> {
  match: OrgMatch;
  side: Side;
}

/** Of equal matches the earlier one. */
export function pickBest<Candidate, Side>(
  candidates: readonly Candidate[],
  compare: (candidate: Candidate) => OrgMatch,
  side: (candidate: Candidate) => Side,
): BestMatch<Side> | undefined {
  const [best] = candidates
    .map((candidate) => ({ candidate, match: compare(candidate) }))
    .filter(({ match }) => match.verdict !== "none")
    .toSorted((a, b) => byCloseness(a.match, b.match));
  return best && { match: best.match, side: side(best.candidate) };
}

export function comparison<Side>(
  kind: OrgObjectKind,
  unique_key: string,
  mine: Side,
  best?: BestMatch<Side>,
): JoinComparison<Side> {
  const row = (verdict: JoinVerdict) => {
    const choices = { suggested: suggestionFor(kind, verdict), options: optionsFor(kind, verdict) };
    return { kind, unique_key, verdict, mine, ...choices };
  };
  if (!best || best.match.verdict === "none") return { ...row("missing"), reasons: ["公司里还没有这一条"] };
  const { verdict, similarity, reasons } = best.match;
  return { ...row(verdict), reasons, theirs: best.side, ...(verdict === "similar" && { similarity }) };
}

/** Merging widens the ranges of the company's holders, so a mere likeness never suggests it. */
export function suggestionFor(kind: OrgObjectKind, verdict: JoinVerdict): JoinChoice {
  if (verdict !== "same") return "create";
  return kind === "store_range" ? "use_company" : "merge";
}

export function optionsFor(kind: OrgObjectKind, verdict: JoinVerdict): readonly JoinChoice[] {
  if (verdict === "missing") return ["create", "skip"];
  // A shop has no members or criteria that could be merged.
  if (kind === "store_range") return verdict === "same" ? ["use_company"] : ["use_company", "create"];
  return verdict === "same" ? ["merge", "use_company"] : ["merge", "use_company", "create"];
}

export function joinSummary(join: {
  counts: Record<JoinVerdict, number>;
  connections: readonly unknown[];
  objects: readonly unknown[];
}): string {
  const { counts, connections, objects } = join;
  return [
    `要并进公司的有 ${objects.length} 条：`,
    counts.similar > 0 ? `其中 ${counts.similar} 条拿不准是不是同一个，要你选；` : "",
    `一样的 ${counts.same} 条直接合，公司还没有的 ${counts.missing} 条新建。`,
    connections.length > 0 ? `另有 ${connections.length} 条个人连接，默认不交给公司，要交的逐条打开。` : "",
  ].join("");
}

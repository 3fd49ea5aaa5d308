/*
 * Turns pooled lessons into a day's cards and says why the other groups got none. dailyProposals
 * groups the lessons by skill and likeness, objectionTo weighs each group against what was
 * rejected, accepted or proposed before, and cardOf builds a card from a group that passes. The
 * first lesson of a group speaks for it: its text, key and skill go on the card. Nothing here
 * changes a lesson's status, so the caller has to record what was proposed, or the same group
 * comes up again.
 */
import { isPolicyHeading, type SkillSection } from "@plenvaro/skills";
import { hitsOf, type Lesson, type LessonEvidence } from "../lesson.ts";
import { confirmed } from "../pool/learning-pool.ts";
import { clusterBySimilarity, isSimilarRule, keyTokens, quoted } from "../rule-text.ts";
import { distinct, type LessonSource, sourcesOf, storyOf } from "./story.ts";

/**
 * Enough hits or enough confidence will do: a group with two hits at 0.85 passes, and so does one
 * with three at 0.3.
 */
export const DEFAULT_MIN_HITS = 3;
export const DEFAULT_CONFIDENCE_THRESHOLD = 0.8;
/** The option of a card by which none of the others is wanted. */
export const OPTION_NONE = "none";
export const LEARNED_HEADING = "学到的规矩";

const CARDS_PER_DAY = 5;
const WORDINGS_MAX = 3;
const TITLE_CHARS = 30;
/** Where a rule goes when the skill has no section that it may change. */
const OWN_SECTION = { id: "learned", heading: LEARNED_HEADING, body: "" };

/** The payload of a "skill_lesson" card. */
export type LessonProposal = {
  skill: string;
  section_id: string;
  heading: string;
  semantic_key: string;
  options: { id: string; label: string; body?: string }[];
  proposed_text: string;
  quotes: string[];
  run_ids: string[];
  sources: LessonSource[];
  hits: number;
  confidence: number;
  lessons: string[];
};

export interface LessonCard {
  title: string;
  summary: string;
  assignment_id: string;
  proposal: LessonProposal;
}

export interface FilteredLessons {
  lessons: string[];
  reason: "rejected_before" | "already_accepted" | "already_proposed" | "policy" | "too_weak" | "daily_cap";
}

export interface ProposalInput {
  /** All of one brand. */
  lessons: readonly Lesson[];
  rejectedKeys: ReadonlySet<string>;
  sectionsOf(skill: string): readonly SkillSection[];
  isPolicyTarget(skill: string, section_id?: string): boolean;
  sourceTitle(this: void, card_id: string): string | undefined;
  /** Whether the person who gets the cards made this correction themselves. */
  isOwnCorrection(lesson: Lesson, evidence: LessonEvidence): boolean;
}

type Cluster = [Lesson, ...Lesson[]];

/** One card for each group of pooled lessons that is worth a person's time, the most often seen first. */
export function dailyProposals(input: ProposalInput): { cards: LessonCard[]; filtered: FilteredLessons[] } {
  // filter makes a new array, so the sort leaves the caller's lessons alone. Map.groupBy keeps
  // this order within a skill, so the most seen lesson goes first into the clustering.
  const pooled = input.lessons.filter(({ status }) => status === "pooled").sort((a, b) => b.hits - a.hits);
  const cards: LessonCard[] = [];
  const filtered: FilteredLessons[] = [];
  for (const cluster of clustersOf(pooled).sort((a, b) => hitsOf(b) - hitsOf(a))) {
    // The objection comes first, so a refused group takes up none of the five places, and
    // "daily_cap" is left for a group with nothing else against it.
    const reason = objectionTo(cluster, input) ?? (cards.length < CARDS_PER_DAY ? undefined : "daily_cap");
    if (reason) filtered.push({ lessons: cluster.map(({ id }) => id), reason });
    else cards.push(cardOf(cluster, input));
  }
  return { cards, filtered };
}

/** Lessons about different skills never share one. */
export function clustersOf(lessons: readonly Lesson[]): Cluster[] {
  return [...Map.groupBy(lessons, ({ applies_to }) => applies_to.skill).values()].flatMap(clusterBySimilarity);
}

export function saysTheSame(a: Lesson, b: Lesson): boolean {
  if (a.applies_to.skill !== b.applies_to.skill) return false;
  return a.semantic_key === b.semantic_key || isSimilarRule(a.text, b.text);
}

/** A word of the heading counts twice. Where no word is shared, it is the last section. */
export function bestSection<Section extends Pick<SkillSection, "heading" | "body">>(
  sections: readonly Section[],
  text: string,
): Section | undefined {
  const wanted = keyTokens(text);
  const sharedWith = (words: string): number => wanted.intersection(keyTokens(words)).size;
  // A word shared with the heading is counted in both terms. With one match in the heading and
  // another in the body a section scores 2 + 1 = 3, and beats one with two matches in its body
  // alone, which scores 2.
  const scores = sections.map(({ heading, body }) => sharedWith(`${heading}\n${body}`) + sharedWith(heading));
  // The 0 keeps an empty list from giving -Infinity; at(-1) is then undefined, and cardOf falls
  // back to OWN_SECTION. On a tie indexOf takes the earlier section.
  const best = Math.max(0, ...scores);
  return best > 0 ? sections[scores.indexOf(best)] : sections.at(-1);
}

function objectionTo(cluster: Cluster, input: ProposalInput): FilteredLessons["reason"] | undefined {
  const [head] = cluster;
  const { skill, section_id } = head.applies_to;
  if (head.kind === "boundary" || input.isPolicyTarget(skill, section_id)) return "policy";
  const isRejected = ({ semantic_key }: Lesson): boolean => input.rejectedKeys.has(semantic_key);
  // Accepted and proposed lessons are looked for here, so input.lessons must hold them too and not
  // just the pooled ones.
  const alike = input.lessons
    .filter((lesson) => lesson.status === "accepted" || lesson.status === "proposed" || isRejected(lesson))
    .filter((lesson) => saysTheSame(head, lesson));
  // The whole group is checked, since a member may carry a rejected key that the head doesn't. A
  // rejection outranks an earlier acceptance.
  if ([...cluster, ...alike].some(isRejected)) return "rejected_before";
  if (alike.some(({ status }) => status === "accepted")) return "already_accepted";
  if (alike.length > 0) return "already_proposed";
  const isStrong = hitsOf(cluster) >= DEFAULT_MIN_HITS || confidenceOf(cluster) >= DEFAULT_CONFIDENCE_THRESHOLD;
  return isStrong ? undefined : "too_weak";
}

/** What the first lesson would have, had the others merged into it. */
function confidenceOf([head, ...others]: Cluster): number {
  return confirmed(head.confidence, hitsOf(others));
}

function correctorsOf(cluster: Cluster, input: ProposalInput): string {
  // every is true of an empty list, so a group without evidence reads as the person's own.
  const own = cluster.flatMap((lesson) => lesson.evidence.map((record) => input.isOwnCorrection(lesson, record)));
  if (own.every(Boolean)) return "你";
  return own.some(Boolean) ? "你和同事" : "同事";
}

function cardOf(cluster: Cluster, input: ProposalInput): LessonCard {
  const [{ text, semantic_key, assignment_id, applies_to }] = cluster;
  const { skill } = applies_to;
  const open = input.sectionsOf(skill).filter(({ heading }) => !isPolicyHeading(heading));
  // The lesson's own section wins if it is there and isn't a policy one, then the closest by
  // words. OWN_SECTION serves when no open section is left.
  const section = open.find(({ id }) => id === applies_to.section_id) ?? bestSection(open, text) ?? OWN_SECTION;
  const [sources, hits] = [sourcesOf(cluster), hitsOf(cluster)];
  const wordings = distinct(cluster.map((lesson) => lesson.text)).slice(0, WORDINGS_MAX);
  return {
    title: `以后都照这条做吗：${quoted(text, TITLE_CHARS)}`,
    summary: storyOf(sources, text, hits, input.sourceTitle, correctorsOf(cluster, input)),
    assignment_id,
    proposal: {
      skill,
      section_id: section.id,
      heading: section.heading,
      semantic_key,
      options: [
        ...wordings.map((body, index) => ({ id: `wording_${index + 1}`, label: body, body })),
        { id: OPTION_NONE, label: "都不要" },
      ],
      proposed_text: text,
      quotes: distinct(sources.map(({ quote }) => quote)),
      run_ids: distinct(cluster.flatMap(({ runs }) => runs)),
      sources,
      hits,
      confidence: confidenceOf(cluster),
      lessons: cluster.map(({ id }) => id),
    },
  };
}

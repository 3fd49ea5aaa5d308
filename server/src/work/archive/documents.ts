import { setImmediate as nextTurn } from "node:timers/promises";
import { listPlaceOf, type ListPlace, type Matter, type RecallDocument, type Viewer, type Work } from "@plenvaro/work";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";

/** After so many matters other requests get a turn. */
const MATTERS_A_TURN = 250;
const ENTRIES_SEARCHED = 500;
const SNIPPET_BEFORE = 30;
const SNIPPET_LENGTH = 120;

/** The latest activity first, quick questions left out. Texts are sealed, so a search has to open them one by one. */
export async function* visibleMatters(work: Work, visible_to: Viewer, before?: string): AsyncGenerator<Matter> {
  let after: ListPlace | undefined = before === undefined ? undefined : { last_activity: Date.parse(before), id: "" };
  for (;;) {
    const page = work.listMatters({ visible_to, after, limit: MATTERS_A_TURN });
    yield* page;
    const last = page[MATTERS_A_TURN - 1];
    if (!last) return;
    after = listPlaceOf(last);
    await nextTurn();
  }
}

/** Makes the documents of one search, and looks each name up only once. */
export function documentMaker(work: Work, chart: OrgChart): (matter: Matter) => RecallDocument {
  const personName = remembering(chart.personName);
  const positionName = remembering((id) => chart.positionFor(id)?.name.zh);
  const roleName = remembering((id) => chart.roleOf(id)?.name.zh);
  return (matter) => {
    const { id, context, position_template_id, role_id } = matter;
    const entries = work.store.listMatterEvents(id, { limit: ENTRIES_SEARCHED });
    return {
      matter,
      people: context.participants.map(personName),
      labels: [position_template_id && positionName(position_template_id), role_id && roleName(role_id)].flatMap(
        (label) => label || [],
      ),
      body: entries.map(({ text }) => text).join("\n"),
    };
  };
}

export function wordsOf(query = ""): string[] {
  return query.toLowerCase().match(/\S+/g) ?? [];
}

/** Around the first of the words that the body holds; else its beginning. */
export function snippetOf(body: string, words: readonly string[]): string {
  const text = body.replaceAll(/\s+/g, " ");
  const lowerCase = text.toLowerCase();
  const hit = words.map((word) => lowerCase.indexOf(word)).find((index) => index >= 0) ?? 0;
  const start = Math.max(0, hit - SNIPPET_BEFORE);
  const end = start + SNIPPET_LENGTH;
  const excerpt = text.slice(start, end).replaceAll(/\p{Surrogate}/gu, "");
  return `${start > 0 ? "…" : ""}${excerpt}${end < text.length ? "…" : ""}`;
}

function remembering<Value>(lookUp: (id: string) => Value): (id: string) => Value {
  const known = new Map<string, Value>();
  return (id) => known.getOrInsertComputed(id, lookUp);
}

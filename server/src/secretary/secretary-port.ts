/*
 * Turns requests of an acting person into calls on the secretary. The viewer's id comes from the
 * actor and not from the input, and a colleague's id first passes a membership check. Records and
 * briefs are cut down on the way out to what this person may see.
 */
import type { AskedView, PersonRow, SecretaryPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { notFound, type AskedRecord, type BriefSource, type Secretary } from "@plenvaro/secretary";
import type { Office } from "./office.ts";
import { mattersSeenBy, positionsOf } from "./sources.ts";

/** What a person may ask of the secretary. Somebody who is not a member of the brand now is not found. */
export function createSecretaryPort(office: Office, secretary: Secretary): SecretaryPort {
  const { brand, chart } = office;
  // Questions, meetings and routed work carry the assignment that the actor is acting under.
  const assignmentOf = (actor: Actor) => office.actingUnder(actor).assignment_id;

  // Gives the id back so that the check can stand inside the argument list. It throws before the
  // secretary is called.
  function member(person_id: string): string {
    if (!brand.server.identity.activeMembership(brand.id, person_id)) throw notFound("这位同事", person_id);
    return person_id;
  }

  function viewOf(record: AskedRecord): AskedView {
    // Takes the workspace, the person asked and both hashes out of the record; whatever else it
    // holds is shown.
    const { workspace_id: _, person_id: _about, question_hash: _question, answer_hash: _answer, ...shown } = record;
    return { ...shown, asked_by_label: chart.personName(record.asked_by) };
  }

  return {
    ownProfile: ({ person_id }) => secretary.ownProfile(person_id),

    updateProfile({ person_id }, patch) {
      secretary.updateProfile(person_id, patch);
      // Read again after the write, so the caller gets the profile as it now stands.
      return secretary.ownProfile(person_id);
    },

    profileOf: (actor, person_id) => secretary.visibleProfile(actor.person_id, member(person_id)),
    people: (actor) => people(office, secretary, actor),

    ask: (actor, person_id, question) =>
      secretary.ask({
        viewer: actor.person_id,
        person_id: member(person_id),
        question,
        assignment_id: assignmentOf(actor),
      }),

    // The person is both viewer and subject here: these are the questions put to them. In askedOf
    // the viewer is the actor and the subject a colleague.
    asked: ({ person_id }, limit) => secretary.asked(person_id, person_id, limit).map(viewOf),
    askedOf: (actor, person_id, limit) => secretary.asked(actor.person_id, member(person_id), limit).map(viewOf),
    release: async ({ person_id }, id, text) => viewOf(await secretary.releaseAnswer(person_id, id, text)),

    checkAgenda: (actor, person_id, { start, end, ...query }) =>
      secretary.checkAgendaFor(actor.person_id, member(person_id), { start, end }, query),

    meet: (actor, person_id, input) =>
      secretary.meet({ ...input, from: actor.person_id, to: member(person_id), assignment_id: assignmentOf(actor) }),

    async route(actor, { text }) {
      const outcome = await secretary.route({ person_id: actor.person_id, assignment_id: assignmentOf(actor), text });
      // The label is added only if the outcome names an owner.
      return { ...outcome, ...(outcome.owner !== undefined && { owner_label: chart.personName(outcome.owner) }) };
    },

    // The filter runs on the source, so what this person may not see is gone before the secretary
    // goes on with the brief.
    brief: (actor, meeting_id) => secretary.brief(meeting_id, (source) => shownTo(office, secretary, actor, source)),
  };
}

function people({ work, chart }: Office, secretary: Secretary, actor: Actor): PersonRow[] {
  // Grouped once for the whole list, so that the work is not read again for each member.
  const inHand = Map.groupBy(work.inProgress(), ({ owner }) => owner);
  return chart
    .memberIds()
    .toSorted()
    .map((person_id) => {
      // What the viewer may see is asked for each colleague separately.
      const open = secretary.visibleFields(actor.person_id, person_id);
      const held = open.has("positions") ? positionsOf(chart, person_id) : [];
      return {
        person_id,
        name: chart.personName(person_id),
        positions: held.map(({ ranges: _, ...position }) => position),
        ...(open.has("in_progress") && { in_progress: inHand.get(person_id)?.length ?? 0 }),
      };
    });
}

/** A brief is for those who attend, and tells them no more of a matter or of a colleague's work than they may see. */
function shownTo(office: Office, secretary: Secretary, actor: Actor, source: BriefSource): BriefSource | undefined {
  // Somebody who does not attend gets undefined, before any matter is looked at.
  if (!source.participants.some(({ person_id }) => person_id === actor.person_id)) return undefined;
  const maySee = mattersSeenBy(office, actor.person_id);
  return {
    ...source,
    matters: source.matters.filter(({ id }) => maySee(id)),
    open_items: source.open_items.filter(secretary.namingFor(actor.person_id)),
  };
}

/*
 * Resolves which persona holds for a position or a role, and writes or removes the brand's
 * override of it. Each subject is first resolved to its packaged persona and the subject its
 * override is filed under; the stored row is then looked up and merged into a view. Rows are
 * looked up again for each view, so the one returned after a write already shows it.
 */
import { ApiError, type PersonasPort } from "@plenvaro/api";
import { MANDATE_DECIDER } from "@plenvaro/contracts";
import {
  bundledPosition,
  type LocalizedText,
  type Persona,
  type PersonaSubject,
  type PersonaView,
} from "@plenvaro/roles";
import { checkPersona, personaKey, personaSectionDiff, personaView } from "@plenvaro/roles/personas";
import type { Position } from "../../organizations/chart/position.ts";
import { positions } from "../feature.ts";
import type { PositionsContext } from "../positions-context.ts";
import type { PersonaBackend, PersonaRow } from "./persona-backend.ts";

/** The personas in force in one brand. It asks for no right. */
export interface Personas extends Omit<PersonasPort, "undoChange"> {
  ofPosition(position: Position): Persona | undefined;
  /** The brand's own text. Nothing where the packaged one holds. */
  overrideOf(subject: PersonaSubject): Persona | undefined;
}

interface Packaged {
  /** What the override is filed under. */
  subject: PersonaSubject;
  name: LocalizedText;
  packaged?: Persona;
}

export function createPersonas({ brand, chart }: PositionsContext, backend: PersonaBackend): Personas {
  /** A fork goes by the id of the packaged position here, so it keeps that persona and what the brand made of it. */
  function packagedPosition({ id, from_template = id, name }: Position): Packaged {
    // The shared feature's official persona comes first, and the bundled one fills in where that
    // gives nothing.
    const packaged =
      brand.server.shared(positions).officialPersona?.(from_template) ?? bundledPosition(from_template)?.persona;
    // A fork "p2" of "p1" is filed under "p1" but shows its own name. Two forks of one template
    // therefore share a single override, and changing it for one changes it for both.
    return { subject: { kind: "position", id: from_template }, name, packaged };
  }

  function packagedOf({ kind, id }: PersonaSubject): Packaged {
    if (kind === "position") return packagedPosition(chart.requirePosition(id));
    const role = chart.requireRole(id);
    return { subject: { kind, id: role.id }, name: role.name, packaged: role.persona };
  }

  const rowOf = ({ subject }: Packaged): PersonaRow | undefined =>
    backend.all().find((row) => personaKey(row.subject) === personaKey(subject));
  const viewOf = (packaged: Packaged): PersonaView => personaView({ ...packaged, override: rowOf(packaged) });

  function log(type: string, { subject }: Packaged, by: string): void {
    const about = { type: "persona", id: personaKey(subject) };
    brand.events.append({
      type,
      actor: { kind: by === MANDATE_DECIDER ? "system" : "person", id: by },
      subject: about,
      payload: { ...subject },
    });
  }

  return {
    ofPosition: (position) => viewOf(packagedPosition(position)).effective,
    // Goes through `packagedOf` so that a fork's id is turned into its template's before the
    // lookup. Comparing with the given id would miss the row.
    overrideOf: (subject) => rowOf(packagedOf(subject))?.text,
    view: (subject) => viewOf(packagedOf(subject)),
    list: () => [
      ...chart.positions().map((position) => viewOf(packagedPosition(position))),
      ...chart.roles().map(({ id }) => viewOf(packagedOf({ kind: "role", id }))),
    ],

    set(subject, written, by) {
      const found = packagedOf(subject);
      // The check comes before the write, so a refused text leaves the former override and the
      // event log untouched.
      const problem = checkPersona(written);
      if (problem !== undefined) throw new ApiError("invalid_input", problem);
      // Compared with the packaged persona, not with the former override, so repeated edits don't
      // add up. The field is left out when there is no diff.
      const sections = personaSectionDiff(found.packaged, written);
      const stamp = { updated_at: brand.clock.now(), updated_by: by };
      backend.put({ subject: found.subject, text: written, ...(sections && { sections }), ...stamp });
      log("persona.overridden", found, by);
      return viewOf(found);
    },

    revert(subject, by) {
      const found = packagedOf(subject);
      // Reverting a subject without an override is no error: nothing is removed or logged, and the
      // view is returned all the same.
      if (rowOf(found)) {
        backend.remove(found.subject);
        log("persona.reverted", found, by);
      }
      return viewOf(found);
    },
  };
}

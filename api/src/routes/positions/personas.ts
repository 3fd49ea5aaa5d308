/*
 * Serves the personas of roles and positions: members read them, owners override or reset them.
 * Kind and id in the path are joined into one subject, and a wrong kind is refused before the port
 * is asked. Undoing is addressed differently, by the id of a change, and needs no subject.
 */
import type { Actor } from "@plenvaro/contracts";
import type { Persona, PersonaSubject, PersonaView } from "@plenvaro/roles";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface PersonasPort {
  list(): PersonaView[];
  view(subject: PersonaSubject): PersonaView;
  set(subject: PersonaSubject, text: Persona, by: string): PersonaView;
  /** Back to the packaged persona. */
  revert(subject: PersonaSubject, by: string): PersonaView;
  /** Takes back a change that a person approved on a card, in that person's name. */
  undoChange(change_id: string): PersonaView;
}

/**
 * The limit holds for each string by itself, so an override with both languages may carry 20,000
 * characters in each.
 */
const words = z.string().max(20_000);
/**
 * Either one text or an object by language. Both languages are optional, so { zh: "…" } alone is
 * valid.
 */
const overrideBody = z.object({ text: z.union([words, z.object({ zh: words.optional(), en: words.optional() })]) });

/**
 * Three routes share this path and differ only in method. The names after the colons must stay the
 * ones that subjectIn asks for.
 */
const ONE = "/v1/personas/:kind/:id";
const VIEW =
  "{ subject, name, effective, packaged, overridden, untranslated, overridden_sections?, updated_at?, updated_by? }";

export function personaRoutes(portOf: (actor: Actor) => Promise<PersonasPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf, "positions");
  // Overriding and reverting pass the caller's person_id as `by`. Undoing passes no name, because
  // the port acts for the person who approved the change.
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/personas",
        operationId: "listPersonas",
        summary: "各个岗位和职责的 persona",
        returns: `[${VIEW}]`,
      },
      ({ port }) => port.list(),
    ),
    forMembers(
      { method: "get", path: ONE, operationId: "getPersona", summary: "一个岗位或职责的 persona", returns: VIEW },
      ({ port, path }) => port.view(subjectIn(path)),
    ),
    forOwners(
      {
        method: "put",
        path: ONE,
        operationId: "overridePersona",
        summary: "改 persona；给 { zh, en } 时，没改的段落以后还跟着自带的更新",
        body: overrideBody,
        returns: VIEW,
      },
      async ({ port, actor, context, path }) =>
        port.set(subjectIn(path), (await body(context, overrideBody)).text, actor.person_id),
    ),
    forOwners(
      { method: "delete", path: ONE, operationId: "revertPersona", summary: "恢复成自带的 persona", returns: VIEW },
      ({ port, actor, path }) => port.revert(subjectIn(path), actor.person_id),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/persona-changes/:id/undo",
        operationId: "undoPersonaChange",
        summary: "撤销一次在卡片上批准、已经生效的 persona 改动",
        returns: VIEW,
      },
      ({ port, path }) => port.undoChange(path("id")),
    ),
  ];
}

function subjectIn(path: (name: string) => string): PersonaSubject {
  const kind = path("kind");
  // The check also narrows the type, so the object below fits PersonaSubject without a cast. When
  // overriding, it runs before the body is read: a kind such as "team" gives this error whatever
  // the body holds.
  if (kind !== "role" && kind !== "position") throw new ApiError("invalid_input", "kind 只能是 role 或 position");
  return { kind, id: path("id") };
}

import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { fieldCeiling, grantsFor, READ_OPS, WRITE_OPS } from "@plenvaro/data/access";
import type { FactProposal, KnowledgeActor } from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";

type Guarded = Pick<FactProposal, "domain" | "sensitivity" | "scope" | "owner">;

/** What the positions of one brand may do with its knowledge, by their role's scopes as they are now. */
export interface KnowledgeAccess {
  /** Whom a search or a list is made for. An assignment that is revoked sees nothing. */
  readerOf(actor: Pick<Actor, "assignment_id">): KnowledgeActor;
  /** One for each position of a person who may act for none in particular. */
  readersOf(actor: Actor): KnowledgeActor[];
  mayRead(actor: Actor, card: Guarded): boolean;
  mayWrite(actor: Actor, card: Guarded): boolean;
  /** Whether the position looks after the brand's knowledge as a whole, its sources and its gaps. */
  isKeeper(actor: Actor): boolean;
}

export function createKnowledgeAccess({ id: workspace_id, server: { roles } }: Brand): KnowledgeAccess {
  function readerOf({ assignment_id }: Pick<Actor, "assignment_id">): KnowledgeActor {
    if (assignment_id === undefined) throw new ApiError("forbidden", "要以一个岗位的身份才能看知识库");
    const { person_id, workspace_id, role_id, scopes: grants, ranges } = roles.effectiveConfig(assignment_id);
    return { person_id, workspace_id, assignment_id, role_id, grants, ranges };
  }

  function reaches(actor: Actor, ops: readonly string[], { domain, sensitivity, scope, owner }: Guarded): boolean {
    const reader = readerOf(actor);
    return fieldCeiling(reader, grantsFor(reader, domain, ops), { owners: [owner], scope, sensitivity }) !== undefined;
  }

  return {
    readerOf,
    readersOf: (actor) =>
      actor.assignment_id === undefined
        ? roles.assignments
            .listByPerson(actor.person_id, { workspace_id })
            .map(({ id }) => readerOf({ assignment_id: id }))
        : [readerOf(actor)],
    mayRead: (actor, card) => reaches(actor, READ_OPS, card),
    mayWrite: (actor, card) => reaches(actor, WRITE_OPS, card),
    isKeeper: (actor) => grantsFor(readerOf(actor), "knowledge", WRITE_OPS).some(({ range }) => range === "workspace"),
  };
}

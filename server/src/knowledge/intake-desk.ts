/*
 * Backs the intake API: listing and deleting sources, and opening, answering and dismissing gaps.
 * Most calls pass straight to the intake store; the desk adds the permission checks for deleting
 * and dismissing, removes blobs along with their sources, and lets a slot take over the answering.
 */
import { ApiError, type IntakePort } from "@plenvaro/api";
import { BLOB_PREFIX, blobKey } from "@plenvaro/blob";
import { compareGapsByWaiting, type Knowledge } from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import type { KnowledgeAccess } from "./access.ts";
import type { KnowledgeSlots } from "./brand-knowledge.ts";

/**
 * The subject of a gap that a person opens without naming one.
 */
const ASKED_BY_HAND = { type: "question", key: "general" };

/** What a person does with sources and gaps. Anybody may ask and answer; removing takes the author or a keeper. */
export function createIntakeDesk(
  brand: Brand,
  { intake }: Knowledge,
  access: KnowledgeAccess,
  slots: KnowledgeSlots,
): IntakePort {
  return {
    sources: () => intake.sources(),

    /** The bytes go first: after a failure the source is still listed, and can be deleted again. */
    async deleteSource(actor, id) {
      const source = intake.getSource(id);
      if (!source) throw new ApiError("not_found", `导入源不存在：${id}`);
      if (source.uploaded_by !== actor.person_id && !access.isKeeper(actor)) {
        throw new ApiError("forbidden", "这份资料只有上传它的人，或者能改知识库的岗位才能删");
      }
      // A source that is a link has no blob of its own, so only its record goes.
      if (source.ref.startsWith(BLOB_PREFIX)) await brand.blobs.delete(blobKey(source.ref));
      return intake.deleteSource(id) !== undefined;
    },

    gapQueue: () => intake.gaps({ status: "open" }).sort(compareGapsByWaiting),
    gaps: (filter) => intake.gaps(filter),
    gap: (id) => intake.requireGap(id),

    openGap: ({ person_id }, { question, subject = ASKED_BY_HAND }) =>
      intake.openGap({ question, subject, asked_by: { kind: "person", id: person_id } }),

    async answerGap(actor, id, answer) {
      // A filled slot takes over completely: the plain store call below is not reached, so the
      // slot has to see to the answer itself.
      if (slots.answerGap) return slots.answerGap(brand, actor, intake.requireGap(id), answer);
      return intake.answerGap(id, { answer, by: actor.person_id });
    },

    dismissGap(actor, id) {
      const asker = intake.requireGap(id).asked_by.id;
      // The asker's id is compared with both the person and the assignment of the actor, so a gap
      // that was asked under either can be closed again by its asker.
      if (asker !== actor.person_id && asker !== actor.assignment_id && !access.isKeeper(actor)) {
        throw new ApiError("forbidden", "这个问题只有问它的人，或者能改知识库的岗位才能关");
      }
      return intake.dismissGap(id);
    },
  };
}

/*
 * Answers a person's private question to the AI, with optional files and images. The route builds
 * an actor from the caller's assignment, finds the port for it, checks the body, turns the sent
 * media into attachments and only then asks. The port plays two parts: it may read attachments,
 * and it gives the answer.
 */
import type { Actor, RecordRef } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS, refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { assignmentOf } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { idText } from "../org/org-requests.ts";
import {
  type InlineAttachments,
  type InlineAttachmentsPort,
  inlineAttachmentsOf,
} from "../shared/inline-attachments.ts";
import { MAX_MESSAGE_BYTES, SentMedia } from "../shared/sent-media.ts";

/**
 * Trimming comes before the length checks, so a question of spaces alone fails `min(1)`, and
 * padding doesn't count towards the 2,000 characters.
 */
const AskBody = SentMedia.extend({
  question: z.string().trim().min(1).max(2_000),
  card_id: idText.optional(),
  matter_id: idText.optional(),
});

export interface AskAnswer {
  answer: string;
  answer_hash: string;
  /** The records that the model was shown. */
  grounded_on: RecordRef[];
}

/**
 * The raw `files` and `images` are taken out of the type, so a port sees them only in their
 * processed form, as `attached`.
 */
export type AskQuestion = Omit<z.infer<typeof AskBody>, "files" | "images"> & { attached: InlineAttachments };

export interface AskPort {
  /** Reads what the asker sends along. Without it they can send nothing. */
  inlineAttachments?: InlineAttachmentsPort;
  /** A card that isn't in the actor's own queue is not found, nor is a matter that they may not see. */
  ask(actor: Required<Actor>, input: AskQuestion): Promise<AskAnswer>;
}

export function askRoutes(portOf: (actor: Actor) => Promise<AskPort>): Route[] {
  return [
    route(
      {
        method: "post",
        path: "/v1/ask",
        operationId: "askAi",
        summary: "私下问 AI 一个问题；回答只有我看得到",
        tag: "workstation",
        auth: "bearer",
        assignment: true,
        authz: READ_OWN_CARDS,
        body: AskBody,
        maxBodyBytes: MAX_MESSAGE_BYTES,
        returns: "{ answer, answer_hash, grounded_on }",
      },
      async (context) => {
        // `workRoute` does this for its own routes, but this one is built on the plain `route` and
        // has to refuse a run's token itself.
        refuseRuntimeToken(context);
        // The assignment's own `id` is renamed, because the actor carries it as `assignment_id`.
        // All four fields are needed: `ask` takes a `Required<Actor>`.
        const { workspace_id, person_id, id: assignment_id, role_id } = assignmentOf(context);
        const actor = { workspace_id, person_id, assignment_id, role_id };
        const port = await portOf(actor);
        const { files, images, ...input } = await body(context, AskBody);
        // The spreads leave a key out when nothing was sent, instead of passing it as undefined.
        const attached = await inlineAttachmentsOf(port, actor, input.question, {
          ...(files && { files }),
          ...(images && { images }),
        });
        return ok(context, await port.ask(actor, { ...input, attached }));
      },
    ),
  ];
}

/*
 * Serves workflow instances over HTTP: listing, reading, starting and steering them. A subject
 * travels as one `type:id` text and is split by `parseSubject` before it reaches the workflow
 * port. Starting one follows the same order as creating a task: check for similar ones, start,
 * then note why a duplicate was wanted.
 */
import type { Actor, RecordRef } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { listQuery, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import { recordCatalogNote } from "../shared/catalog.ts";
import { duplicateAck, guardSimilar } from "../shared/guard-similar.ts";
import type { SchedulePorts } from "./ports.ts";

/**
 * The values that the `state` filter is read against. They differ from those of tasks: `waiting`
 * is here, `active` and `pending` are not.
 */
const STATES = ["running", "waiting", "paused", "done", "failed", "cancelled"] as const;

const StartBody = z.object({
  def_id: idText,
  subject: idText,
  conversation_id: idText.optional(),
  duplicate_ack: duplicateAck,
});
const SteerBody = z.object({ action: z.enum(["pause", "resume", "cancel"]) });

export function workflowRoutes(portsOf: (actor: Actor) => Promise<SchedulePorts>): Route[] {
  const { forMembers, forPeople } = orgRouteKinds(portsOf, "schedule");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/workflows",
        operationId: "listWorkflows",
        summary: "这个品牌开过的流程",
        query: { def_id: "只看这个定义的", subject: "type:id", state: "状态，用逗号分开" },
        returns: "WorkflowView[]",
      },
      ({ port, context }) => {
        const subject = queryText(context, "subject");
        return port.workflows.list({
          def_id: queryText(context, "def_id"),
          subject: subject === undefined ? undefined : parseSubject(subject),
          state: listQuery(context, "state", STATES),
        });
      },
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/workflows/:id",
        operationId: "getWorkflow",
        summary: "一个流程走到哪一步了",
        returns: "WorkflowView",
      },
      ({ port, path }) => {
        const view = port.workflows.workflow(path("id"));
        // The port answers an unknown id with undefined rather than an error, so the 404 has to be
        // made here.
        if (!view) throw new ApiError("not_found", `没有这个流程实例：${path("id")}`);
        return view;
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/workflows",
        operationId: "startWorkflow",
        summary: "为一个对象开一个流程",
        assignment: true,
        body: StartBody,
        status: 201,
        returns: "WorkflowView",
      },
      async ({ port, actor, context }) => {
        const { def_id, subject: target, conversation_id, duplicate_ack: ack } = await body(context, StartBody);
        const { workspace_id } = actor;
        // Parsed before anything else happens, so a malformed subject is refused before the
        // catalogue is searched or a workflow started.
        const subject = parseSubject(target);
        // An unknown definition isn't refused at this point. Its id stands in as the title for the
        // search, and `startWorkflow` gets the id as it was sent.
        const title = port.workflows.workflowDefinition(def_id)?.name ?? def_id;
        // Names the definition, not the instance. It serves both as the trigger to compare and as
        // the catalogue entry that the note is attached to, so notes from several starts of one
        // definition share an entry.
        const key = `workflow:${def_id}`;
        // The guard gets the subject as its raw text, while `startWorkflow` gets the parsed
        // record.
        const guard = await guardSimilar(port, { workspace_id, kind: "workflow", title, trigger: key, target, ack });
        const view = await port.workflows.startWorkflow(actor, { def_id, subject, conversation_id });
        await recordCatalogNote(port, { workspace_id, entry_id: key, guard });
        return view;
      },
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/workflows/:id",
        operationId: "steerWorkflow",
        summary: "暂停、恢复或取消一个流程",
        body: SteerBody,
        returns: "WorkflowView",
      },
      async ({ port, actor, context, path }) =>
        port.workflows.steer(actor, path("id"), (await body(context, SteerBody)).action),
    ),
  ];
}

/** The id keeps any further colon. */
function parseSubject(text: string): RecordRef {
  // `order:a:b` splits into type `order` and the rest `a`, `b`, which are joined again to the id
  // `a:b`. Both `order` and `:7` are refused, the first for its empty id and the second for its
  // empty type. The default only satisfies the type checker, as splitting on a colon gives at
  // least one piece.
  const [type = "", ...rest] = text.split(":");
  const id = rest.join(":");
  if (type === "" || id === "") throw new ApiError("invalid_input", "subject 要写成 `type:id`");
  return { type, id };
}

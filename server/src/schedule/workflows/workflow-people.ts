import type { StepRequest, WorkflowInstance, WorkflowPeople } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";
import type { Server } from "../../assembly/server.ts";
import { work } from "../../work/feature.ts";
import { addressedToHolder, withdrawUnanswered } from "../holder-card.ts";

const STEP_CARD = "workflow_step";

/** An approval is a card, and a human task a todo. */
export function workflowPeople(server: Server): WorkflowPeople {
  const brandOf = ({ workspace_id }: WorkflowInstance) => server.brands.forWorkspace(workspace_id);
  return {
    askApproval: (request) => askApproval(brandOf(request.instance), request),
    assignTask: (request) => assignTask(brandOf(request.instance), request),
    async withdrawApproval(instance, approval_id) {
      const brand = brandOf(instance);
      await withdrawUnanswered(brand, approval_id, personOf(brand, instance));
    },
  };
}

async function askApproval(brand: Brand, request: StepRequest): Promise<string> {
  const { instance, step, key } = request;
  const dedupe_key = `${brand.id}:workflow:${key}`;
  // Looked up whatever the card's state, so a step that was already answered isn't put to the
  // person again.
  const [known] = brand.cards.list({ dedupe_key });
  if (known) return known.id;
  const { title, matter_id } = await wordsOf(brand, request);
  const { summary } = step.params;
  const card = await brand.cards.propose({
    ...addressedToHolder(personOf(brand, instance)),
    ...(instance.role_id !== undefined && { role_id: instance.role_id }),
    kind: STEP_CARD,
    dedupe_key,
    title,
    summary: typeof summary === "string" ? summary : instance.definition.name,
    subject: { object: { type: "workflow", id: instance.id }, ...(matter_id !== undefined && { matter_id }) },
    payload: { workflow_id: instance.id, def_id: instance.def.id, step_id: step.id },
    proposer: { kind: "system", id: "workflow" },
  });
  // The step can't wait on a blocked card, so the engine gets an error in place of an id.
  if (card.state === "blocked") throw new Error("这一步的卡没过预检");
  return card.id;
}

async function assignTask(brand: Brand, request: StepRequest): Promise<string> {
  const { work: desk } = await brand.use(work);
  const owner = personOf(brand, request.instance);
  const words = await wordsOf(brand, request);
  const known = desk.listTodos({ owner }).find(({ origin }) => origin?.workflow_step === request.key);
  return (known ?? desk.createTodo({ ...words, owner, source: "card", origin: { workflow_step: request.key } })).id;
}

async function wordsOf(brand: Brand, { instance: { subject, definition }, step }: StepRequest) {
  const matter = subject.type === "matter" ? (await brand.use(work)).work.getMatter(subject.id) : undefined;
  const action = typeof step.params.title === "string" ? step.params.title : definition.name;
  // The action 审核 on a matter titled 合同 gives 审核：合同. For another subject, or a matter that isn't
  // found, its type and id stand in, as in 审核：order:42, and `matter_id` stays undefined.
  return { title: `${action}：${matter?.title ?? `${subject.type}:${subject.id}`}`, matter_id: matter?.id };
}

/** Whoever started it, or the brand's owner once they have left. */
function personOf(brand: Brand, { started_by }: WorkflowInstance): string {
  // An instance without a starter also falls to the brand's anchor, and to the server's `startup`
  // person if there is no anchor.
  const { identity, startup } = brand.server;
  if (started_by !== undefined && identity.activeMembership(brand.id, started_by)) return started_by;
  return (brand.anchor() ?? startup).person_id;
}

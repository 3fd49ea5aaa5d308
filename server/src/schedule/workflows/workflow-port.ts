/*
 * Narrows the workflow engine to one brand for the schedule routes. Reads and steering by id go
 * through a lookup that hides instances of other workspaces, and what comes back is copied into a
 * view with a fixed set of fields. Starting checks the definition and the matters involved before
 * the engine is touched.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { WorkflowPort, WorkflowView } from "@plenvaro/api/routes/schedule";
import type { WorkflowEngine, WorkflowInstance } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";

export function createWorkflowPort(brand: Brand, engine: WorkflowEngine): WorkflowPort {
  const { id: workspace_id, server } = brand;
  // An instance of another brand looks the same as an unknown id, so callers can't learn that it
  // exists.
  const ofBrand = (id: string): WorkflowInstance | undefined => {
    const instance = engine.status(id);
    return instance?.workspace_id === workspace_id ? instance : undefined;
  };
  return {
    // The brand's id comes after the spread, so a workspace_id in the query can't widen the list.
    list: (query) => engine.list({ ...query, workspace_id }).map(workflowView),
    workflow(id) {
      const instance = ofBrand(id);
      return instance && workflowView(instance);
    },
    workflowDefinition: (def_id) => engine.definition(def_id),
    async startWorkflow(actor, { def_id, subject, conversation_id }) {
      if (!engine.definition(def_id)) throw new ApiError("not_found", `没有这个流程定义：${def_id}`);
      // Its cards and todos will show the matter's title.
      for (const matter_id of [conversation_id, subject.type === "matter" ? subject.id : undefined]) {
        if (matter_id !== undefined) (await brand.use(work)).requireVisible(actor, matter_id);
      }
      const context = { workspace_id, conversation_id, role_id: actor.role_id, started_by: actor.person_id };
      return workflowView(await engine.start(def_id, subject, context));
    },
    async steer(actor, id, action) {
      const instance = ofBrand(id);
      if (!instance) throw new ApiError("not_found", `没有这个流程实例：${id}`);
      // The starter may steer their own instance, and a holder of the owner role may steer
      // anyone's within this brand.
      if (instance.started_by !== actor.person_id && !holdsOwnerRole(server, actor)) {
        throw new ApiError("forbidden", "这个流程不是你开的");
      }
      return workflowView(await engine[action](id));
    },
  };
}

function workflowView(instance: WorkflowInstance): WorkflowView {
  // Fields are named one by one, so started_by, which steer reads, stays out of the view.
  const { id, def, workspace_id, role_id, subject, state, cursor, history, started_at, conversation_id } = instance;
  return { id, def, workspace_id, role_id, subject, state, cursor, history, started_at, conversation_id };
}

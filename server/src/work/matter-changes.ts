/*
 * Carries out the changes a person makes to a matter: its status, title, pins and model. Each one
 * first passes through `changeable`, which finds the matter as that person may see it and then
 * applies the rule for who may change it. Closing and reopening also leave a line in the timeline,
 * so they share one helper.
 */
import type { MatterChangesPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { WorkError, type Matter, type MatterStatus } from "@plenvaro/work";
import { changeableBy, viewerOf } from "./access.ts";
import type { DeskContext } from "./desk-context.ts";

export function createMatterChanges({ brand, work, slots }: DeskContext): MatterChangesPort {
  const changeable = (actor: Actor, id: string) =>
    changeableBy(actor, work.requireVisibleMatter(id, viewerOf(brand, actor)));

  function announce({ person_id }: Actor, { id }: Matter, status: MatterStatus, text: string): Matter {
    // One transaction, so that a status never changes without its line in the timeline. The matter
    // is read again at the end to return the new status.
    return work.store.transaction(() => {
      work.setStatus(id, status);
      work.appendEvent(id, { kind: "status", text, actor: { kind: "person", id: person_id } });
      return work.requireMatter(id);
    });
  }

  return {
    close(actor, id) {
      const matter = changeable(actor, id);
      // An offer to a colleague must be withdrawn before the matter can be closed; the details
      // name the receiver.
      if (matter.handoff?.state === "offered") {
        const details = { reason: "handoff_pending", to: matter.handoff.to };
        throw new WorkError("conflict", "这件事正在交给同事，先撤回再结束", details);
      }
      // Closing a closed matter returns it as it is and adds no second event.
      return matter.status === "closed" ? matter : announce(actor, matter, "closed", "这件事结束了");
    },

    reopen(actor, id) {
      const matter = changeable(actor, id);
      return matter.status === "closed" ? announce(actor, matter, "open", "重新打开了") : matter;
    },

    retitle: (actor, id, title) => work.retitle(changeable(actor, id).id, title, "user"),

    pin: (actor, id, ref) => work.pin(changeable(actor, id).id, ref),

    async setModel(actor, id, model, effort) {
      // Called only for its checks, which must pass before the model is looked at.
      changeable(actor, id);
      // Leaving out the model skips this test. Where the slot has no such function, a named model
      // is refused.
      if (model !== undefined && !(await slots.isUsableModel?.(brand, model))) {
        throw new WorkError("invalid_input", `这个模型现在用不了：${model}`);
      }
      return work.setModel(id, model, effort);
    },
  };
}

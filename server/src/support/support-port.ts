/*
 * Lets people of the support desk view and switch the mailboxes, and flag a reply that went out
 * automatically. Each method checks the caller's rights first, then hands the work to the mail
 * feature or to the automatic replies.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { SupportMailboxView, SupportPort } from "@plenvaro/api/routes/support/desk";
import type { Actor } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Brand } from "../assembly/brand.ts";
import { mail as mailFeature, SUPPORT_ROLE_ID } from "../mail/feature.ts";
import type { EmailAutoReply } from "./auto-reply/email-auto-reply.ts";

/** What the people of the support desk set and say about the mail that goes out without them. */
export function createSupportPort(brand: Brand, autoReply: Pick<EmailAutoReply, "flag">): SupportPort {
  const { server, id: workspace_id } = brand;

  // A revoked assignment gives no access. Roles are compared by their base id, and an owner passes
  // without holding the support role.
  function assertDesk(actor: Actor): void {
    const held = server.roles.assignments.listByPerson(actor.person_id, { workspace_id });
    const isHolder = held.some(({ role_id, revoked_at }) => !revoked_at && baseRoleId(role_id) === SUPPORT_ROLE_ID);
    if (!isHolder && !holdsOwnerRole(server, actor)) {
      throw new ApiError("forbidden", "只有品牌的所有者和客服岗位的人能动这个");
    }
  }

  return {
    async mailboxes(actor) {
      assertDesk(actor);
      return (await brand.use(mailFeature)).mailboxes.mailAccounts().map(viewOf);
    },

    async changeMailbox(actor, connection_id, { direct_reply, shadow_mode }) {
      assertDesk(actor);
      const { mailboxes } = await brand.use(mailFeature);
      // Looks the account up before either switch is set. An undefined switch is left as it was,
      // while false turns it off.
      mailboxes.requireAccount(connection_id);
      if (direct_reply !== undefined) mailboxes.setDirectReply(connection_id, direct_reply);
      if (shadow_mode !== undefined) mailboxes.setShadowMode(connection_id, shadow_mode);
      // Read again after the changes, so the answer and the event carry both settings even if just
      // one was sent.
      const view = viewOf(mailboxes.requireAccount(connection_id));
      brand.events.append({
        type: "support.mailbox_switched",
        actor: { kind: "person", id: actor.person_id },
        subject: { type: "connection", id: connection_id },
        payload: { direct_reply: view.direct_reply, shadow_mode: view.shadow_mode },
      });
      return view;
    },

    flagReply(actor, approval_item_id) {
      assertDesk(actor);
      const flagged = autoReply.flag({ approval_item_id, by: actor.person_id });
      if (!flagged) throw new ApiError("not_found", "没有这封自动回的信");
      return flagged;
    },
  };
}

/**
 * Copies four fields by name, so whatever else an account holds stays out of the answer.
 */
function viewOf({ connection_id, address, direct_reply, shadow_mode }: SupportMailboxView): SupportMailboxView {
  return { connection_id, address, direct_reply, shadow_mode };
}

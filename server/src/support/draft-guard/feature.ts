import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { mail } from "../../mail/feature.ts";
import type { DraftVerdict, GuardedDraft } from "../../runs/run-part.ts";

type DraftGuard = (draft: GuardedDraft) => Promise<DraftVerdict | undefined>;

/** Looks at the replies that an AI proposes. What breaks a rule goes back to its writer, or waits for a person. */
export const draftGuard: Feature<DraftGuard> = defineFeature<DraftGuard>({
  name: "draft-guard",
  start(server): undefined {
    server.shared(mail).relayRefusal = async (reply) =>
      (await import("./amazon-draft-guard.ts")).amazonDraftGuard(reply);
  },
  async install(brand): Promise<DraftGuard> {
    const { guardDraft } = await import("./guard-draft.ts");
    return (draft) => guardDraft(brand, draft);
  },
  runs: { draftGuard: (guard, draft) => guard(draft) },
});

import { defineFeature } from "../../src/assembly/feature.ts";
import { allToSupport } from "../mail/mail-kit.ts";
import { LAMP_FACT, learnFact, raiseDesk } from "./support-kit.ts";

export { allToSupport };

/** For a child server: `POST /test/desk` gives its startup brand the support desk, above L1, and the lamp's fact. */
export const raisedDesk = defineFeature({
  name: "raised-desk",
  start(server): undefined {
    server.app.post("/test/desk", async (context) => {
      const { workspace_id, person_id } = server.startup;
      server.roles.assignments.create({ person_id, workspace_id, role_id: "dtc.support", granted_by: person_id });
      raiseDesk(server);
      await learnFact(server, LAMP_FACT);
      return context.json({ data: {} });
    });
  },
});

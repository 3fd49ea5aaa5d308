import { defineFeature, type Feature } from "../assembly/feature.ts";

const AUDIT_FILE = "remote-assist-audit.jsonl";

/** Lets a support person work in the workstation, inside a session that its user opened. None outlasts the process. */
export const remoteAssist: Feature<undefined, undefined> = defineFeature({
  name: "remote-assist",
  files: { [AUDIT_FILE]: { of: "machine" } },
  paths: ["/v1/remote-assist"],
  async routes(_moduleOf, server) {
    const { remoteAssistRoutes } = await import("@plenvaro/api/routes/cloud/remote-assist");
    const { createRemoteAssistAudit } = await import("./audit.ts");
    const { RemoteAssist } = await import("./remote-assist.ts");
    const audit = createRemoteAssistAudit(server.pathOf(AUDIT_FILE), server.report);
    return remoteAssistRoutes(new RemoteAssist(server, audit));
  },
});
